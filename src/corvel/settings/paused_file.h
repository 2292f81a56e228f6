// `paused-v1.json`: the paused tabs across runs.
#pragma once
#include <string>
#include <string_view>

#include "base/result.h"
#include "corvel/settings/paused_tabs.h"
#include "platform/os/clock.h"

namespace corvel {

/// An empty registry when there is no file.
base::Result<PausedRegistry> load_paused(const std::string& config_dir);

// The others wait up to 75 ms for another writer, and never write over a file that can't be read.

/// Saves what was paused and resumed from `before` to `now`. Whatever else the file has, and other
/// clients have put there meanwhile, stays.
base::Result<> save_paused(const std::string& config_dir, const PausedRegistry& before,
                           const PausedRegistry& now,
                           const platform::Clock& clock = platform::system_clock());

// What belongs to a server that the user removed goes from the file; a running
// window keeps its own registry.
base::Result<> forget_ssh_route_paused(const std::string& config_dir, std::string_view route_id,
                                       const platform::Clock& clock = platform::system_clock());
base::Result<> forget_server_paused(const std::string& config_dir, std::string_view server_id,
                                    const platform::Clock& clock = platform::system_clock());

}  // namespace corvel
