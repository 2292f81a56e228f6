// For scripts that start a brain and then the client on a machine where nobody has chosen a
// terminal yet.
#pragma once
#include <string>

#include "base/result.h"
#include "corvel/servers/remembered_terminal.h"

namespace corvel {

/// Makes sure that the brain has a terminal, and that the client's next start opens one of this
/// brain. `instance` is its name, or empty for the usual one. Errors are texts for the user.
base::Result<FirstTerminal> open_first_terminal(const std::string& config_dir,
                                                const std::string& instance);

}  // namespace corvel
