// Where a gateway listens, as it says itself, and as a client reaches it over SSH.
#pragma once
#include "base/result.h"
#include "headless/records/owner_state.h"
#include "headless/records/ssh_profile.h"

namespace corvel {

/// The address on the gateway's own machine. The error is a text for the user: this gateway can't
/// be reached over SSH.
base::Result<platform::SocketAddress> loopback_bind_addr(
    const headless::owner::AdminSnapshot& server);

/// Is it the gateway that the client is paired with? Its port, address and certificate say so.
bool endpoint_matches_host(const headless::profile::Pair& pair,
                           const headless::owner::AdminSnapshot& server);

}  // namespace corvel
