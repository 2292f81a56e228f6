// The worker for a brain inside a distribution.
#pragma once
#include <string>

#include "corvel/backend/worker_handle.h"

namespace corvel {

/// Connects to the brain with this name, or to "main" where the name is empty. It tries once, and
/// fails where the distribution doesn't run. `config_dir` is where it is kept what the user has
/// seen; empty keeps nothing.
WorkerHandle spawn_wsl_attach(std::string distro, std::string instance, std::string config_dir);

}  // namespace corvel
