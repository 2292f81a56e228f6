#include "corvel/connect/local_attach.h"

#include <fmt/format.h>

#include <chrono>
#include <memory>
#include <utility>

#include "base/thread.h"
#include "corvel/servers/access_guard.h"
#include "corvel/servers/source.h"
#include "headless/attachments/local_image_store.h"
#include "headless/mux/local_mux.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;
using headless::LocalMux;
using headless::SourceKind;

namespace {

constexpr char cancelled_text[] = "Подключение отменено";

struct LocalPipe {
  std::string instance;
  std::shared_ptr<headless::MuxTransport> transport;
};
/// Whatever goes wrong, the user reads that the brain isn't running.
Result<LocalPipe> connect_pipe(const std::string& instance) {
  auto mux = headless::connect_local_mux(instance);
  if (!mux) return refuse(brain_not_running);
  return LocalPipe{std::move(mux->instance),
                   headless::socket_transport(std::move(mux->socket),
                                              std::make_shared<headless::LocalImageStore>())};
}
/// A brain that keeps silent counts as one that isn't running.
Result<GreetedBrain> greet_local_brain(const LocalPipe& pipe) {
  auto brain = greet_brain(pipe.transport, pipe.instance);
  if (!brain && brain.error().kind == ErrorKind::NotConnected) return refuse(brain_not_running);
  return brain;
}

SessionRequest request_for(std::string instance, std::string config_dir) {
  return {.target = {headless::TerminalTarget::Local{}},
          .instance = std::move(instance),
          .config_dir = std::move(config_dir)};
}

NamedSession name_session(OpenedSession session, const SourceKind& source,
                          const std::string& instance) {
  return {std::move(session), source_display_label(source), "wss:local:" + instance};
}

/// Tells the window of a failure, unless it has called the worker off.
void report(const WorkerState& state, const base::Sender<WorkerEvent>& events,
            std::optional<WorkerEvent::Failed> failure) {
  if (failure && !state.is_cancelled()) events.send({*std::move(failure)});
}

// ---- On the worker's own thread ----

Result<NamedSession> connect_local(const std::string& instance, const std::string& config_dir,
                                   AccessGuard& guard) {
  LocalPipe pipe = TRY(connect_pipe(instance));
  // A brain that keeps silent is given up as soon as nobody wants it.
  guard.set_revoke_hook([transport = pipe.transport] { transport->close(); });
  auto connect = [&]() -> Result<NamedSession> {
    GreetedBrain brain = TRY(greet_local_brain(pipe));
    OpenedSession session =
        TRY(open_local_session(std::move(brain), request_for(pipe.instance, config_dir)));
    return name_session(std::move(session), LocalMux{instance}, pipe.instance);
  };
  Result<NamedSession> connected = connect();
  guard.clear_revoke_hook();
  return connected;
}

void run_local_attach(const std::string& instance, const std::string& config_dir,
                      WorkerState& state, const base::Sender<WorkerEvent>& events) {
  std::string label = source_display_label(LocalMux{instance});
  events.send({WorkerEvent::Status{fmt::format("Подключение к {}…", label)}});
  if (state.is_cancelled()) return;
  auto attach = connect_local(instance, config_dir, state.guard);
  if (!attach) return report(state, events, WorkerEvent::Failed{std::move(attach.error().text)});
  report(state, events, attach_local_session(state, events, *std::move(attach)));
}

// ---- On threads that can be left behind ----

/// Waits for a body that may take long, or until it isn't wanted any more.
template <class T>
Result<T> run_existing_io(std::move_only_function<Result<T>()> body, const CancelProbe& cancelled) {
  constexpr std::chrono::milliseconds slice{20};
  auto [sender, receiver] = base::channel<Result<T>>(1);
  auto thread = base::Thread::start(
      "corvel-existing-io",
      [sender = std::move(sender), body = std::move(body)]() mutable { sender.send(body()); });
  if (!thread) return refuse("Не удалось запустить подключение");
  thread->detach();
  while (true) {
    auto result = receiver.recv_until(std::chrono::steady_clock::now() + slice);
    if (cancelled()) return refuse(cancelled_text);
    if (result) return *std::move(result);
    if (result.error() == base::ChannelStatus::Closed) return refuse(brain_not_running);
  }
}

Result<OpenedSession> open_existing_session(GreetedBrain brain, SessionRequest request,
                                            const CancelProbe& cancelled) {
  if (cancelled()) return refuse(cancelled_text);
  return run_existing_io<OpenedSession>(
      [brain = std::move(brain), request = std::move(request)]() mutable {
        return open_local_session(std::move(brain), request);
      },
      cancelled);
}

Result<std::string> instance_of(const SourceKind& source) {
  TRY(validate_source(source));
  if (const auto* local = std::get_if<LocalMux>(&source))
    return local->instance.empty() ? headless::mux_instance_name() : local->instance;
  if (std::holds_alternative<headless::WslMux>(source)) {
    return refuse(
        "Нет безопасного подключения к WSL без запуска дистрибутива. Подключитесь вручную.");
  }
  return refuse("Ожидался локальный mux или WSL");
}

}  // namespace

Result<NamedSession> connect_existing_mux(const SourceKind& source, const std::string& config_dir,
                                          const CancelProbe& cancelled,
                                          std::shared_ptr<headless::ResendStore> resend) {
  if (cancelled()) return refuse(cancelled_text);
  std::string instance = TRY(instance_of(source));
  GreetedBrain brain = TRY(run_existing_io<GreetedBrain>(
      [instance]() -> Result<GreetedBrain> {
        return greet_local_brain(TRY(connect_pipe(instance)));
      },
      cancelled));
  if (brain.instance() != instance) {
    brain.connection->shut_down();
    return refuse("Подключён другой экземпляр mux");
  }
  SessionRequest request = request_for(instance, config_dir);
  request.resend = std::move(resend);
  OpenedSession session =
      TRY(open_existing_session(std::move(brain), std::move(request), cancelled));
  return name_session(std::move(session), source, instance);
}

WorkerHandle spawn_local_attach(std::string instance, std::string config_dir) {
  std::string key = access_key(LocalMux{instance});
  return start_worker({.thread_name = "corvel-local-attach", .access_key = std::move(key)},
                      [instance = std::move(instance), config_dir = std::move(config_dir)](
                          const auto& state, const auto& events) {
                        run_local_attach(instance, config_dir, *state, events);
                      });
}

std::string local_access_key(const SourceKind& source) {
  return is_local(source) ? access_key(source) : std::string();
}

WorkerHandle spawn_existing_attach(SourceKind source, std::string config_dir) {
  std::string key = local_access_key(source);
  return start_worker({.thread_name = "corvel-existing-attach", .access_key = std::move(key)},
                      [source = std::move(source), config_dir = std::move(config_dir)](
                          const auto& state, const auto& events) {
                        auto attach = connect_existing_mux(source, config_dir,
                                                           [&] { return state->is_cancelled(); });
                        report(*state, events,
                               attach ? attach_local_session(*state, events, *std::move(attach))
                                      : WorkerEvent::Failed{std::move(attach.error().text)});
                      });
}

}  // namespace corvel
