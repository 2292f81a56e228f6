/*
 * Builds both ends of a TLS or WebSocket connection over a pair of local sockets. Each layer rests
 * on the one below: websocket_pair wraps what tls_pair gives, and tls_pair has shake_hands connect
 * a client that is pinned to the fingerprint of test_identity.
 */
#include "platform/web/testing/connected_pair.h"

#include <sys/socket.h>

#include <array>
#include <chrono>
#include <future>

#include "base/fatal.h"

namespace platform {

using base::Result;

// The time starts anew with each call.
Patience test_patience() {
  return {.deadline = base::Instant::clock::now() + std::chrono::seconds(20)};
}

const TlsIdentity& test_identity() {
  // Made by the first call, even if two threads come at once.
  static const TlsIdentity made = create_tls_identity("gateway.test").value();
  return made;
}

std::string test_fingerprint() {
  return certificate_fingerprint(test_identity().pem).value();
}

std::pair<Result<TlsStream>, Result<TlsStream>> shake_hands(const ExpectedServer& expected) {
  std::array<int, 2> ends{};
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0)
    base::fatal("there is no pair of sockets");
  // Each side waits for the other's messages, so the server needs its own thread: one after the
  // other, the first would wait until its time is up.
  auto accepted = std::async(std::launch::async, [server = ends[1]] {
    return TlsStream::accept(Socket(Descriptor(server)), test_identity(), test_patience());
  });
  auto connected = TlsStream::connect(Socket(Descriptor(ends[0])), expected, test_patience());
  return {std::move(connected), accepted.get()};
}

std::pair<TlsStream, TlsStream> tls_pair() {
  auto [client, server] = shake_hands(PinnedServer{test_fingerprint()});
  return {std::move(client).value(), std::move(server).value()};
}

std::pair<WebSocket, WebSocket> websocket_pair() {
  auto [client, server] = tls_pair();
  return {WebSocket(std::move(client), WebSocket::Side::Client),
          WebSocket(std::move(server), WebSocket::Side::Server)};
}

}  // namespace platform
