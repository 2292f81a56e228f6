// The user's shell on a pseudo-terminal.
#pragma once
#include <sys/types.h>

#include <string>
#include <vector>

#include "peers/brain/program.h"

namespace brain {

/// `environment` is what the brain itself was started with, as "NAME=value".
StartProgram start_shells(std::vector<std::string> environment);

/// A brain outlives the login in which it was started. Shells that start from now on find the
/// display and the SSH agent of this client.
void follow_login(pid_t client);

}  // namespace brain
