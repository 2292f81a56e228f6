// The configuration folder: one per user, with the settings and the saved state
// of the client as small files.
#pragma once
#include <string>

#include "base/result.h"

namespace corvel {

/// `ONDREL_CORVEL_CONFIG` as it stands, else "ondrel-corvel" in the user's
/// configuration folder. Read from the environment at each call; makes no folder.
base::Result<std::string> resolve_config_dir();

}  // namespace corvel
