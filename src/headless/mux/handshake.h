// The first exchange over a new transport.
#pragma once
#include <chrono>
#include <expected>
#include <memory>
#include <string>

#include "headless/mux/frame_reader.h"
#include "headless/mux/transport.h"
#include "mux_proto/hello.h"

namespace headless {

/// Writes our hello and reads the brain's, or tells why there is none. When the
/// brain takes too long, the transport is closed. What the brain sends after its
/// hello stays in `reader`.
std::expected<mux_proto::ServerHello, std::string> exchange_hellos(
    const std::shared_ptr<MuxTransport>& transport, FrameReader& reader,
    const mux_proto::ClientHello& hello, std::chrono::milliseconds timeout);

}  // namespace headless
