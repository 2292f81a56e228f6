// Tries a login before it takes the place of a saved one.
#pragma once
#include <stop_token>
#include <string>

#include "corvel/servers/ssh_profiles.h"

namespace corvel {

/// Opens a way to the gateway that the saved profile is paired with, and closes it again. Fails
/// where the login doesn't lead there within 10 s. The error is a text for the user.
base::Result<> try_login(const std::string& config_dir, const profile::Entry& saved,
                         const profile::SshTarget& login, const std::stop_token& stop);

}  // namespace corvel
