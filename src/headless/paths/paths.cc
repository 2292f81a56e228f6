/*
 * Looks up the configuration and home folders in environment variables, without checking that they
 * exist.
 */
#include "headless/paths/paths.h"

#include "platform/os/environment.h"
#include "platform/os/path.h"

namespace headless {

using platform::environment_variable;

std::optional<std::string> config_dir() {
  if (auto folder = environment_variable("ONDREL_CONFIG_DIR"); folder && !folder->empty())
    return folder;
  // A variable that is set but empty counts as unset, here and above.
  if (auto folder = environment_variable("APPDATA"); folder && !folder->empty()) {
    return platform::join_path(*folder, "ondrel");
  }
  return std::nullopt;
}

std::optional<std::string> home_dir() {
  return environment_variable("USERPROFILE");
}

}  // namespace headless
