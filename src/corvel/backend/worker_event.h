// What the worker of a connection tells the window until its session runs, and when it gives up.
#pragma once
#include <string>
#include <variant>

#include "base/channel.h"
#include "corvel/backend/connected_brain.h"
#include "corvel/backend/far_command.h"
#include "corvel/backend/session_event.h"

namespace corvel {

/// Why a worker gives up where nobody has started the brain.
inline constexpr char brain_not_running[] = "Не запущен";

struct WorkerEvent {
  /// Something to read while the user waits. Where a session ran, its connection is lost, and the
  /// worker is about to look for another one.
  struct Status {
    std::string text;
    /// What the window has asked of the lost connection and nobody has carried out. Keys among it
    /// still belong to their pane, which comes back with the next connection.
    base::Receiver<FarCommand> commands = {};
  };
  /// The connection is open and its session runs. A connection that was lost and found
  /// again comes with new channels: nobody reads the old ones any more.
  struct Attached {
    /// Names the target in the keys of its panes (PaneKey::target).
    std::string key;
    /// The connection's name for the user, unless they gave it another.
    std::string label;
    /// What the user's name for it is kept under.
    std::string name;
    BrainHandle brain;
    base::Sender<FarCommand> commands;
    base::Receiver<SessionEvent> events;
  };
  /// The worker has given up, for this reason, and is gone.
  struct Failed {
    std::string text;
    /// As in Status, for the case that the user connects again.
    base::Receiver<FarCommand> commands = {};
  };

  std::variant<Status, Attached, Failed> what;
};

}  // namespace corvel
