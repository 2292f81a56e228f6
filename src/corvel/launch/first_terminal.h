// A terminal to begin with, on a machine where nobody has chosen one yet. Scripts open it between
// the start of a brain and that of the client.
#pragma once
#include <string>

#include "base/result.h"
#include "corvel/servers/remembered_terminal.h"

namespace corvel {

/// Makes sure that the brain has a terminal, and that the client's next start opens one: of this
/// brain, unless one on another machine was left. `instance` is the brain's name, or empty for the
/// usual one. Errors are texts for the user.
base::Result<FirstTerminal> open_first_terminal(const std::string& config_dir,
                                                const std::string& instance);

}  // namespace corvel
