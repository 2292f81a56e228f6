// One client of the gateway, from its first byte to its last.
#pragma once
#include "peers/gateway/house.h"
#include "platform/os/socket.h"

namespace gateway {

/// Returns when the client is gone or has to go.
void serve_visitor(House& house, Visitor& visitor, platform::Socket socket);

}  // namespace gateway
