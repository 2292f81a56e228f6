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

/// The server's identity, one for the whole program.
const TlsIdentity& test_identity();
std::string test_fingerprint();

/// What connecting gave to the client and to the server.
std::pair<base::Result<TlsStream>, base::Result<TlsStream>> shake_hands(
    const ExpectedServer& expected);

// Both give the client's end first, and then the server's.
std::pair<TlsStream, TlsStream> tls_pair();
std::pair<WebSocket, WebSocket> websocket_pair();

}  // namespace platform
