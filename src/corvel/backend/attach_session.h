// The common end of every way to a brain of this machine: hands the session to the window, and
// runs it.
#pragma once
#include <optional>
#include <string>

#include "corvel/backend/open_session.h"
#include "corvel/backend/resume_binding.h"
#include "corvel/backend/worker_handle.h"

namespace corvel {

/// A session that was opened, with the names of its connection.
struct LocalAttach {
  OpenedSession session;
  /// For the user, unless they gave it another name.
  std::string label;
  /// What that name is kept under.
  std::string name;
};

/// Returns when the session is over, with what the window must hear if it ended badly. With a
/// binding it begins with that terminal or not at all: the binding is taken as soon as a window
/// can show the terminal.
std::optional<WorkerEvent::Failed> attach_local_session(
    WorkerState& state, const base::Sender<WorkerEvent>& events, LocalAttach attach,
    std::optional<ResumeBinding>* binding = nullptr);

}  // namespace corvel
