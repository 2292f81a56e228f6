// Both ends of a connection in one process.
//
//   auto [client, server] = platform::websocket_pair();
//   server.socket().shut_down();
#pragma once
#include <string>
#include <utility>

#include "platform/web/websocket.h"

namespace platform {

/// Long enough for any machine.
Patience test_patience();

/// A server's, one for the whole program.
const TlsIdentity& test_identity();
std::string test_fingerprint();

/// What both ends say after they have shaken hands.
std::pair<base::Result<TlsStream>, base::Result<TlsStream>> shake_hands(
    const ExpectedServer& expected);

// Each is the client's end and the server's.
std::pair<TlsStream, TlsStream> tls_pair();
std::pair<WebSocket, WebSocket> websocket_pair();

}  // namespace platform
