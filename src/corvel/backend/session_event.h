// What the worker of a connection tells the window while a session runs.
//
// Events come in their order. Those of a connection that is lost mean nothing any more.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/connected_brain.h"
#include "corvel/backend/manage_request.h"
#include "corvel/backend/projected_session.h"
#include "headless/session/space_info.h"
#include "headless/terminal/glass_pane.h"
#include "headless/terminal/wake_signal.h"

namespace corvel {

/// How many panes of a brain wait for the user.
struct PaneMeta {
  /// Set where the pane itself waits and nobody has looked yet: a window that has painted it
  /// answers with FarCommand::Receipt and this stamp.
  std::optional<uint64_t> stamp;
  uint64_t waiting = 0;
  /// Those of them that nobody has looked at.
  uint64_t waiting_new = 0;
  friend bool operator==(const PaneMeta&, const PaneMeta&) = default;
};

struct SessionEvent {
  struct TreeFormDone {
    Source source;
    ManageOutcome outcome;
    uint64_t stamp = 0;
  };
  struct PaneMetaChanged {
    PaneMeta meta;
    ActivePaneKey pane;
  };
  /// The list of sessions has taken the place of a terminal, or is current again.
  struct SessionsListed {
    std::string target;
    std::vector<ProjectedRow> panes;
    /// Why there is a list, such as the end of a shell; empty where the user wanted one.
    std::string note;
    /// Null when there is no session to act on.
    std::shared_ptr<const ProjectedSession> session;
  };
  struct JumpListChanged {
    std::vector<ProjectedRow> panes;
    /// Empty when the list is good.
    std::string error;
    uint64_t request = 0;
  };
  /// A pane has shown its first screen, and takes input under this key's epoch. Sent again,
  /// without a request, when only its texts have changed.
  struct TerminalOpened {
    /// The window's request that it answers; none where the worker opened it by itself.
    std::optional<uint64_t> request;
    ProjectedRow row;
    uint64_t epoch = 0;
    std::shared_ptr<headless::GlassPane> glass;
    /// The window fires it, as `Side::View`, each time it has looked at the pane.
    std::shared_ptr<headless::WakeSignal> wake;
    BrainHandle brain;

    ActivePaneKey key() const { return {epoch, {brain->key, row.instance_uuid, row.pane_id}}; }
  };
  /// The pane that was requested can't be shown. The one before is still there.
  struct PaneFailed {
    std::string text;
    uint64_t request = 0;
  };
  /// No pane waits for the user.
  struct FocusNextWaiting {
    uint64_t request = 0;
  };
  /// The pane that was to be shown because it waits for the user doesn't any more.
  struct FocusWaitingPane {
    uint64_t request = 0;
  };
  struct SessionSnapshot {
    /// The brain as a whole is meant: there is no stamp in it.
    PaneMeta meta;
    std::string target;
    std::string instance_uuid;
    std::vector<ProjectedRow> panes;
    std::vector<std::shared_ptr<const headless::TabInfo>> tabs;
    std::shared_ptr<const ProjectedSession> session;
  };
  enum class PauseResult { None, Paused, Resumed, LastActiveTab, AllResumed };
  struct PauseToggled {
    PauseResult result = PauseResult::None;
    /// None when the session changed by itself.
    std::optional<uint64_t> request;
    std::string instance_uuid;
    /// All that are paused now.
    std::set<std::string> space_ids;
    std::set<std::string> tab_ids;
  };
  /// There is something new to see in the pane that is shown. Comes once, until the window
  /// has looked and fired the pane's wake signal.
  struct TerminalChanged {};
  struct PermissionRequested {
    base::Sender<bool> reply;
    std::string question;
  };
  struct ShowError {
    std::string text;
  };

  std::variant<TreeFormDone, PaneMetaChanged, SessionsListed, JumpListChanged, TerminalOpened,
               PaneFailed, FocusNextWaiting, FocusWaitingPane, SessionSnapshot, PauseToggled,
               TerminalChanged, PermissionRequested, ShowError>
      what;
};

}  // namespace corvel
