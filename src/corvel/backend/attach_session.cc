/*
 * Hands an opened session to the window through an Attached event, then runs it on the calling
 * thread until it ends. The window gets the sending end of the commands and the receiving end of
 * the session's events; the worker keeps the opposite ends. The guard holds the connection
 * meanwhile, and each way out after attaching closes it.
 */
#include "corvel/backend/attach_session.h"

#include <memory>
#include <utility>

namespace corvel {

std::optional<SessionEnd> run_attached_session(WorkerState& state,
                                               const base::Sender<WorkerEvent>& events,
                                               NamedSession attach, AttachTerms terms) {
  BrainHandle brain = attach.session.view->brain();
  if (!state.guard.attach_connection(brain->connection, terms.files)) return {};

  auto [commands, command_receiver] = base::channel<FarCommand>(base::unbounded);
  auto [session_events, event_receiver] = base::channel<SessionEvent>(base::unbounded);
  WorkerEvent attached{WorkerEvent::Attached{brain->key, std::move(attach.label),
                                             std::move(attach.name), brain, std::move(commands),
                                             std::move(event_receiver)}};
  // The send fails when the window has gone; nobody could use the session, so it ends before it
  // begins.
  if (events.send(std::move(attached)) != base::ChannelStatus::Done) {
    state.guard.close_connection();
    return {};
  }
  if (terms.announced) terms.announced();

  auto bell = std::make_shared<SessionBell>();
  // Revoking rings the bell that the session worker was given, beside the `cancelled` check.
  state.guard.set_revoke_hook([bell] { bell->ring(); });
  SessionEnd end = run_session_worker({.session = std::move(attach.session),
                                       .commands = std::move(command_receiver),
                                       .events = std::move(session_events),
                                       .cancelled = [&state] { return state.is_cancelled(); },
                                       .bell = bell,
                                       .binding = std::move(terms.binding),
                                       .carried = std::move(terms.carried)});
  state.guard.clear_revoke_hook();
  state.guard.close_connection();
  return end;
}

std::optional<WorkerEvent::Failed> attach_local_session(WorkerState& state,
                                                        const base::Sender<WorkerEvent>& events,
                                                        NamedSession attach,
                                                        std::optional<ResumeBinding>* binding) {
  // The binding is copied, so the caller still has it if the session never begins.
  AttachTerms terms{.files = FileAccess::Allowed, .binding = binding ? *binding : std::nullopt};
  auto end = run_attached_session(state, events, std::move(attach), std::move(terms));
  // No end has two causes: a stopped worker is reported, a window that has gone has nobody to
  // tell.
  if (!end && state.is_cancelled()) return WorkerEvent::Failed{"Подключение отменено"};
  if (!end) return {};
  // Used up only if the session really took it; otherwise it stays for another try.
  if (binding && !end->binding_unused) binding->reset();
  bool ended_well = state.is_cancelled() || !(end->lost || end->binding_unused);
  if (ended_well) return {};
  // The commands left over go along with the failure, so that they aren't lost with the session.
  return WorkerEvent::Failed{"Связь с локальным mux потеряна", std::move(end->commands)};
}

}  // namespace corvel
