// The user's shell on a pseudo-terminal.
#pragma once
#include <string>
#include <vector>

#include "peers/brain/program.h"

namespace brain {

/// `environment` is what the brain itself was started with, as "NAME=value".
StartProgram start_shells(std::vector<std::string> environment);

}  // namespace brain
