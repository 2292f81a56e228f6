// The common end of every way to a brain: hands the session to the window, and runs it.
#pragma once
#include <functional>
#include <optional>
#include <string>

#include "corvel/backend/open_session.h"
#include "corvel/backend/resume_binding.h"
#include "corvel/backend/session_worker.h"
#include "corvel/backend/worker_handle.h"

namespace corvel {

/// A session that was opened, with the names of its connection.
struct NamedSession {
  OpenedSession session;
  /// What the user reads, unless they gave the connection another name.
  std::string label;
  /// What a name that the user gives is kept under.
  std::string name;
};

struct AttachTerms {
  FileAccess files = FileAccess::Refused;
  /// See SessionStart for this and the next one.
  std::optional<ResumeBinding> binding;
  FarSession::Carried carried;
  /// Called as soon as the window has the session.
  std::function<void()> announced;
};
/// Returns when the session is over. None where the worker was stopped, or its window had gone,
/// before the session began.
std::optional<SessionEnd> run_attached_session(WorkerState& state,
                                               const base::Sender<WorkerEvent>& events,
                                               NamedSession attach, AttachTerms terms);

/// The same for a brain of this machine. Gives what the window must hear if the session ended
/// badly. With a binding it begins with that terminal or not at all: the binding is taken as soon
/// as a window can show the terminal.
std::optional<WorkerEvent::Failed> attach_local_session(
    WorkerState& state, const base::Sender<WorkerEvent>& events, NamedSession attach,
    std::optional<ResumeBinding>* binding = nullptr);

}  // namespace corvel
