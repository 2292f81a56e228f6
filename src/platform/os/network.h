// The seam to the network: whatever opens a connection or listens for one goes
// through network(). testing/stand_in.h tells how a test refuses every connection.
#pragma once
#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "base/channel.h"
#include "platform/os/socket.h"

namespace platform {

class Network {
 public:
  static std::atomic<Network*> in_force;

  constexpr Network() = default;
  virtual ~Network() = default;

  /// The addresses of a host name or of an address in text form, in the order
  /// in which the system would try them. May take long, and can't be called off.
  virtual base::Result<std::vector<SocketAddress>> resolve(const std::string& host, uint16_t port);
  /// A blocking socket; "timed out" when the deadline passes first.
  virtual base::Result<Socket> connect(const SocketAddress& address, base::Instant deadline);
  /// The same to a Unix socket.
  virtual base::Result<Socket> connect(const std::string& path, base::Instant deadline);

  /// Port 0 takes any free one; the listener tells which.
  virtual base::Result<Listener> listen(const SocketAddress& address);
  /// At a Unix socket that this user alone may reach. Fails when the path is taken.
  virtual base::Result<Listener> listen(const std::string& path);
  /// Succeeds when the address belongs to this machine.
  virtual base::Result<> test_own_address(const SocketAddress& address);
};

/// The network in force: the real one, unless a test stands in.
inline Network& network() {
  return *Network::in_force;
}

}  // namespace platform
