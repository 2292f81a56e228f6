// Pairs this client with the gateway of a server that its user manages over SSH.
#pragma once
#include <stop_token>
#include <string>

#include "corvel/owner/ssh_owner_session.h"

namespace corvel {

/// Afterwards the server opens like any other. Waits for it, so call this in the background. The
/// error is a text for the user.
base::Result<> pair_as_owner(const std::string& config_dir, const NewPairing& pairing,
                             const std::stop_token& stop);

}  // namespace corvel
