// A live link: carries the bytes between a brain's connection and the gateway.
#pragma once
#include <chrono>
#include <memory>

#include "headless/mux/transport.h"
#include "platform/web/websocket.h"

namespace headless {

/// A thread of its own serves the WebSocket from now on, until either side ends. What goes wrong is
/// told by the next read; a gateway that takes nothing for `stall_limit` is given up.
std::shared_ptr<MuxTransport> start_far_tunnel(
    platform::WebSocket socket, std::chrono::seconds stall_limit = std::chrono::seconds(10));

}  // namespace headless
