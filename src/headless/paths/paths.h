// Where the headless services keep their files. Both folders come from the
// environment (platform/os/environment.h fills it) and are read on every call.
#pragma once
#include <optional>
#include <string>

namespace headless {

/// `ONDREL_CONFIG_DIR` as it stands, else "ondrel" in the user's configuration
/// folder; none when neither is known.
std::optional<std::string> config_dir();

/// The user's home folder, unchecked; none when it isn't known.
std::optional<std::string> home_dir();

}  // namespace headless
