#include "corvel/backend/attach_session.h"

#include <memory>
#include <utility>

#include "corvel/backend/session_worker.h"

namespace corvel {

std::optional<WorkerEvent::Failed> attach_local_session(WorkerState& state,
                                                        const base::Sender<WorkerEvent>& events,
                                                        LocalAttach attach,
                                                        std::optional<ResumeBinding>* binding) {
  BrainHandle brain = attach.session.view->brain();
  if (!state.guard.attach_connection(brain->connection, FileAccess::Allowed))
    return WorkerEvent::Failed{"Подключение отменено"};

  auto [commands, command_receiver] = base::channel<FarCommand>(base::unbounded);
  auto [session_events, event_receiver] = base::channel<SessionEvent>(base::unbounded);
  WorkerEvent attached{WorkerEvent::Attached{brain->key, std::move(attach.label),
                                             std::move(attach.name), brain, std::move(commands),
                                             std::move(event_receiver)}};
  if (events.send(std::move(attached)) != base::ChannelStatus::Done) {
    state.guard.close_connection();
    return {};
  }

  auto bell = std::make_shared<SessionBell>();
  state.guard.set_revoke_hook([bell] { bell->ring(); });
  SessionEnd end = run_session_worker({.session = std::move(attach.session),
                                       .commands = std::move(command_receiver),
                                       .events = std::move(session_events),
                                       .cancelled = [&state] { return state.is_cancelled(); },
                                       .bell = bell,
                                       .binding = binding ? *binding : std::nullopt});
  if (binding && !end.binding_unused) binding->reset();
  state.guard.clear_revoke_hook();
  state.guard.close_connection();
  bool ended_well = state.is_cancelled() || !(end.lost || end.binding_unused);
  if (ended_well) return {};
  return WorkerEvent::Failed{"Связь с локальным mux потеряна", std::move(end.commands)};
}

}  // namespace corvel
