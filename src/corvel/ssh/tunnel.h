// A connection to a gateway that listens for its own machine alone, by way of SSH.
//
//   SshTunnel tunnel = TRY(open_ssh_gateway_tunnel(client, target, key, gateway, deadline));
//   auto link = open_gateway_link(ConnectedRoad{tunnel.take_socket(), deadline.deadline}, ...);
//   if (!link) failure = tunnel.failure();    // `ssh` may know better what is wrong
#pragma once
#include <chrono>
#include <memory>
#include <optional>

#include "corvel/ssh/client.h"
#include "corvel/ssh/deadline.h"
#include "corvel/ssh/failure.h"
#include "platform/os/socket.h"

namespace corvel {

/// Used by one thread at a time. `ssh` ends with the object.
class SshTunnel {
 public:
  SshTunnel(SshTunnel&&) noexcept;
  SshTunnel& operator=(SshTunnel&&) noexcept;
  ~SshTunnel();

  /// Leads to the gateway as if that had been dialed directly. `ssh` may still be logging in; when
  /// it ends, so does the connection. To be taken once.
  platform::Socket take_socket();

  /// For a gateway that has answered: `ssh` reads its files no more, and nobody would remove them
  /// when this process just ends.
  void drop_files();

  /// Why `ssh` has ended, if it told. It gets a moment to finish speaking.
  std::optional<SshFailure> failure(
      std::chrono::milliseconds patience = std::chrono::milliseconds(100));

 private:
  friend base::Result<SshTunnel> open_ssh_gateway_tunnel(const OpenSshClient& client,
                                                         const SshTarget& target,
                                                         const HostKey& key,
                                                         const platform::SocketAddress& gateway,
                                                         const SshDeadline& deadline);
  struct State;
  explicit SshTunnel(std::unique_ptr<State> state);

  std::unique_ptr<State> state_;
};

/// `gateway` is a loopback address of the server. The deadline is for this call alone. The error's
/// kind is `Interrupted` when it was called off.
base::Result<SshTunnel> open_ssh_gateway_tunnel(const OpenSshClient& client,
                                                const SshTarget& target, const HostKey& key,
                                                const platform::SocketAddress& gateway,
                                                const SshDeadline& deadline);

}  // namespace corvel
