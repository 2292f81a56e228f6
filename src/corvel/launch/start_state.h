// What the client finds in its configuration folder before it has a window. The way to the
// terminal that it comes back to begins here, while the graphics are still being set up.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "base/result.h"
#include "corvel/profile/profile_state.h"
#include "corvel/settings/window_geometry.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

struct StartState {
  /// Or why there is none.
  base::Result<std::string> config_dir;
  /// Null where this client may not keep what clients share.
  std::shared_ptr<ProfileState> profile;
  std::optional<placement::Snapshot> geometry;
  std::optional<RememberedTerminal> remembered;
};

/// What can't be read is told on the console, and missing.
StartState read_start_state();

}  // namespace corvel
