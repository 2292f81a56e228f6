/*
 * Finds the configuration folder from the environment, the client's own variable before APPDATA.
 */
#include "corvel/profile/config_dir.h"

#include "platform/os/environment.h"
#include "platform/os/path.h"

namespace corvel {

using base::ErrorKind;
using platform::environment_variable;

base::Result<std::string> resolve_config_dir() {
  if (auto folder = environment_variable("ONDREL_CORVEL_CONFIG")) {
    // A relative path here is an error and doesn't fall through to APPDATA, so a mistyped folder
    // isn't quietly replaced by another.
    if (platform::is_absolute(*folder)) return *folder;
    return base::fail(ErrorKind::InvalidData, "ONDREL_CORVEL_CONFIG must be an absolute directory");
  }
  if (auto folder = environment_variable("APPDATA"); folder && platform::is_absolute(*folder))
    return platform::join_path(*folder, "ondrel-corvel");
  return base::fail(ErrorKind::NotFound, "No user configuration directory");
}

}  // namespace corvel
