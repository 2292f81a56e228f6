// Joins a client to a brain.
#pragma once
#include "platform/os/socket.h"
#include "platform/os/wait.h"
#include "platform/web/websocket.h"

namespace gateway {

/// Carries all bytes both ways, until one side ends, which ends the other, or `stop` is set.
void relay(platform::WebSocket client, const platform::Socket& brain, const platform::Wake& stop);

}  // namespace gateway
