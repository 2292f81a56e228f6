// Forgetting a server with all that the client keeps about it, the pool's entry included. Its
// connections end. What runs on the server stays.
//
// Errors are texts for the user. What is still there after one goes with the next try.
#pragma once
#include <string>

#include "base/result.h"
#include "corvel/servers/ssh_profiles.h"

namespace corvel {

/// A paired gateway.
base::Result<> forget_server(const std::string& config_dir, const std::string& server_id);
/// A server that is managed over SSH. Refused where the profile has changed since.
base::Result<> forget_ssh_server(const std::string& config_dir, const profile::Entry& entry);

}  // namespace corvel
