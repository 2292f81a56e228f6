#include "corvel/wsl/attach.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "corvel/backend/attach_session.h"
#include "corvel/backend/worker_event.h"
#include "corvel/servers/source.h"
#include "corvel/wsl/host.h"
#include "corvel/wsl/output.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using headless::WslMux;

namespace {

/// The distribution as `wsl.exe` names it, if it runs.
Result<std::string> find_running(std::string_view distro) {
  for (std::string& name : TRY(list_running_distributions())) {
    if (std::ranges::equal(name, distro, {}, base::ascii_lower, base::ascii_lower))
      return std::move(name);
  }
  return base::fail(ErrorKind::Other, brain_not_running);
}

Result<OpenedSession> open_session(const std::string& distro, const std::string& instance,
                                   const std::string& config_dir, AccessGuard& guard) {
  std::shared_ptr<WslStream> stream = TRY(open_wsl_stream(distro, instance));
  guard.set_revoke_hook([stream] { stream->close(); });
  auto open = [&]() -> Result<OpenedSession> {
    GreetedBrain brain = TRY(greet_brain(stream, instance));
    return open_local_session(std::move(brain), {.target = {headless::TerminalTarget::Wsl{distro}},
                                                 .instance = instance,
                                                 .config_dir = config_dir});
  };
  Result<OpenedSession> session = open();
  guard.clear_revoke_hook();
  if (!session) return base::fail(ErrorKind::Other, stream->explain(session.error().text));
  return session;
}

/// What the user must hear; nothing where all went well.
Result<> run_wsl_attach(const WslMux& source, const std::string& config_dir, WorkerState& state,
                        const base::Sender<WorkerEvent>& events) {
  TRY(validate_wsl_distro(source.distro));
  std::string instance = TRY(check_wsl_instance_name(source.instance));
  std::string label = source_display_label(source);
  events.send({WorkerEvent::Status{fmt::format("Проверка {}…", label)}});
  if (state.is_cancelled()) return {};
  std::string distro = TRY(find_running(source.distro));
  if (state.is_cancelled()) return {};
  OpenedSession session = TRY(open_session(distro, instance, config_dir, state.guard));
  std::string name = fmt::format("wss:wsl:{}:{}", distro, instance);
  auto failure = attach_local_session(state, events, {std::move(session), label, std::move(name)});
  if (failure) events.send({*std::move(failure)});
  return {};
}

}  // namespace

WorkerHandle spawn_wsl_attach(std::string distro, std::string instance, std::string config_dir) {
  WslMux source{std::move(distro), std::move(instance)};
  std::string key = access_key(source);
  return start_worker({.thread_name = "corvel-wsl-attach", .access_key = std::move(key)},
                      [source = std::move(source), config_dir = std::move(config_dir)](
                          const auto& state, const auto& events) {
                        Result<> attached = run_wsl_attach(source, config_dir, *state, events);
                        if (!attached && !state->is_cancelled())
                          events.send({WorkerEvent::Failed{std::move(attached.error().text)}});
                      });
}

}  // namespace corvel
