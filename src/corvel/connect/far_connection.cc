#include "corvel/connect/far_connection.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "corvel/backend/attach_session.h"
#include "corvel/backend/open_session.h"

namespace corvel {

using headless::GatewayLinkError;
using headless::LinkResult;

const char far_cancelled[] = "Подключение отменено или сервер забыт";

namespace {

/// How long to wait before the try with this number. The first has 0, and doesn't wait.
std::chrono::milliseconds pause_before(uint32_t attempt) {
  constexpr std::chrono::milliseconds shortest{500};
  constexpr uint32_t most_doublings = 4;
  return shortest * (1 << std::min(attempt - 1, most_doublings));
}

class FarConnection {
 public:
  FarConnection(WorkerState& state, const base::Sender<WorkerEvent>& events, FarStart start,
                std::shared_ptr<const platform::Wake> cancel)
      : state_(state), events_(events), start_(std::move(start)), cancel_(std::move(cancel)) {
    carried_.resend = std::move(start_.resend);
  }

  std::optional<WorkerEvent::Failed> run() {
    while (prepare_attempt()) {
      LinkResult<Connected> brain = connect();
      if (state_.is_cancelled()) break;
      if (!brain) {
        if (attempt_ == 0 || !brain.error().retryable)
          return WorkerEvent::Failed{std::move(brain.error().text)};
        count_attempt();
        continue;
      }
      std::optional<SessionEnd> end = run_session(*std::move(brain));
      if (!end || state_.is_cancelled()) break;
      if (end->binding_unused || (is_unconfirmed_ && !state_.keep_reconnecting))
        return WorkerEvent::Failed{far_cancelled, std::move(end->commands)};
      if (!end->lost) return {};
      is_unconfirmed_ = false;
      carried_ = std::move(end->carried);
      unheard_ = std::move(end->commands);
    }
    return WorkerEvent::Failed{far_cancelled, std::move(unheard_)};
  }

 private:
  struct Connected {
    FarLink link;
    OpenedSession session;
  };

  // ---- The way to a session ----

  /// Tells the window what is tried next, and pauses before it. False when nobody waits for it.
  bool prepare_attempt() {
    state_.guard.set_revoke_hook([cancel = cancel_] { cancel->set(); });
    if (state_.is_cancelled()) return false;
    const std::string& label = start_.route.label;
    if (attempt_ > 0) {
      std::string text = fmt::format("{} · Связь потеряна. Повтор №{}", label, attempt_);
      if (!tell({std::move(text), std::move(unheard_)})) return false;
      start_.clock.sleep_unless(*cancel_, pause_before(attempt_));
    } else if (start_.tells_first_try) {
      if (!tell({fmt::format("Подключение к {}…", label)})) return false;
    }
    return !state_.is_cancelled();
  }
  bool tell(WorkerEvent::Status status) const {
    return events_.send({std::move(status)}) == base::ChannelStatus::Done;
  }
  void count_attempt() { attempt_ = std::max(attempt_, attempt_ + 1); }

  LinkResult<Connected> connect() {
    FarLink link = TRY(start_.route.dial(*cancel_));
    // A brain that keeps silent is given up as soon as nobody wants it.
    state_.guard.set_revoke_hook([cancel = cancel_, transport = link.transport] {
      cancel->set();
      transport->close();
    });
    OpenedSession session = TRY(open_session(link.transport));
    return Connected{std::move(link), std::move(session)};
  }

  LinkResult<OpenedSession> open_session(std::shared_ptr<headless::MuxTransport> transport) {
    auto refuse = [](const char* text) { return std::unexpected(GatewayLinkError{text, true}); };
    constexpr char unknown_brain[] = "Не удалось проверить экземпляр и сессии mux на сервере";
    const std::optional<std::string>& instance = start_.route.instance;
    auto brain = greet_brain(std::move(transport), instance.value_or("main"));
    if (!brain) return refuse(unknown_brain);
    if (instance && brain->instance() != *instance) {
      brain->connection->shut_down();
      return refuse("Подключён другой экземпляр Headless");
    }
    SessionRequest request{.target = {headless::TerminalTarget::Far{start_.route.id, {}}},
                           .instance = instance,
                           .config_dir = start_.config_dir};
    // What was typed for one brain is never typed into another, whatever its panes are called.
    if (brain->connection->server_hello().instance_uuid == last_uuid_)
      request.resend = carried_.resend;
    auto session = open_local_session(*std::move(brain), request);
    if (!session) return refuse(unknown_brain);
    return *std::move(session);
  }

  // ---- The session ----

  std::optional<SessionEnd> run_session(Connected connected) {
    BrainHandle brain = connected.session.view->brain();
    if (start_.binding && !matches_live_session(*start_.binding, *brain)) {
      brain->connection->shut_down();
      return SessionEnd{.binding_unused = true};
    }
    last_uuid_ = brain->instance_uuid();
    AttachTerms terms{.files = connected.link.files,
                      .binding = std::exchange(start_.binding, {}),
                      .carried = std::move(carried_),
                      .announced = std::exchange(start_.ready, {})};
    base::Instant began = start_.clock.now();
    auto end = run_attached_session(
        state_, events_, {std::move(connected.session), start_.route.label, start_.route.name},
        std::move(terms));
    constexpr std::chrono::seconds steady{10};
    if (start_.clock.now() - began >= steady) attempt_ = 0;
    count_attempt();
    return end;
  }

  WorkerState& state_;
  const base::Sender<WorkerEvent>& events_;
  FarStart start_;
  /// Set when the worker's guard is revoked, for whatever waits for the system.
  const std::shared_ptr<const platform::Wake> cancel_;

  /// Counts the tries since the connection was last steady.
  uint32_t attempt_ = 0;
  /// The window has not yet said that the first session is the one it wanted.
  bool is_unconfirmed_ = start_.binding.has_value();
  /// Which brain was connected last.
  std::string last_uuid_ = start_.binding ? start_.binding->uuid : std::string();
  FarSession::Carried carried_;
  base::Receiver<FarCommand> unheard_;
};

}  // namespace

std::optional<WorkerEvent::Failed> run_far_connection(WorkerState& state,
                                                      const base::Sender<WorkerEvent>& events,
                                                      FarStart start) {
  auto wake = platform::Wake::create();
  if (!wake) return WorkerEvent::Failed{"Не удалось запустить подключение"};
  auto cancel = std::make_shared<const platform::Wake>(*std::move(wake));
  auto failure = FarConnection(state, events, std::move(start), std::move(cancel)).run();
  state.guard.clear_revoke_hook();
  state.guard.close_connection();
  return failure;
}

}  // namespace corvel
