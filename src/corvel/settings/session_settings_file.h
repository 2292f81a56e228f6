// `session-settings.json`: what the window shows at start, and the favourite panes.
// Windows and processes change it side by side without losing each other's changes.
#pragma once
#include <string>

#include "corvel/profile/folder_watcher.h"
#include "headless/records/session_settings.h"
#include "platform/os/clock.h"

namespace corvel {

using headless::SessionSettings;

/// The defaults when there is no file.
base::Result<SessionSettings> read_session_settings(const std::string& config_dir);

enum class Favorite { Add, Remove };

/// Changes the file and gives the settings as they are then. Waits up to 75 ms for
/// other writers.
base::Result<SessionSettings> update_session_favorites(
    const std::string& config_dir, const headless::PaneKey& pane, Favorite change,
    const platform::Clock& clock = platform::system_clock());

/// A message at once and whenever the settings may have changed.
base::Result<FolderChanges> watch_session_settings(const std::string& config_dir);

}  // namespace corvel
