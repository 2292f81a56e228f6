// Connections to other programs, over TCP or a Unix socket. One thread may read
// from a socket while another writes, and any thread may shut it down, which
// ends a read or write that waits. network.h opens them.
#pragma once
#include <sys/types.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/os/descriptor.h"

namespace platform {

class Wake;

/// An IP address with a port.
struct SocketAddress {
  /// Reads "127.0.0.1:80" or "[::1]:80"; names aren't looked up.
  static std::optional<SocketAddress> parse(std::string_view text);
  /// The usual form, the only one that parse() gives back unchanged.
  std::string text() const;

  bool is_loopback() const;
  bool is_unspecified() const;
  bool is_multicast() const;

  /// The first 4 bytes hold an IPv4 address.
  std::array<uint8_t, 16> ip{};
  bool is_ipv6 = false;
  uint16_t port = 0;
  /// The network interface of a link-local IPv6 address, or 0.
  uint32_t scope = 0;

  friend bool operator==(const SocketAddress&, const SocketAddress&) = default;
};

class Socket {
 public:
  explicit Socket(Descriptor descriptor) : descriptor_(std::move(descriptor)) {}

  /// The bytes that are there, waiting for the first unless the socket is
  /// non-blocking; 0 when the other side sends no more.
  base::Result<size_t> read(std::span<char> buffer) const;
  /// May take fewer bytes than given.
  base::Result<size_t> write(std::string_view bytes) const;
  /// Writes everything, on a blocking socket.
  base::Result<> write_all(std::string_view bytes) const;

  enum class Ways { Sending, Both };
  void shut_down(Ways ways = Ways::Both) const;
  /// A second handle of the same connection.
  base::Result<Socket> duplicate() const;

  base::Result<> set_blocking(bool blocking) const;
  /// Small writes leave at once. TCP only.
  base::Result<> set_no_delay() const;

  base::Result<SocketAddress> local_address() const;
  base::Result<SocketAddress> peer_address() const;
  /// The user whose process listens at or connected to the other end of a Unix socket.
  base::Result<uid_t> peer_user() const;

  const Descriptor& descriptor() const { return descriptor_; }

 private:
  Descriptor descriptor_;
};

/// Where connections arrive. Wait for the descriptor to become readable, then accept.
class Listener {
 public:
  explicit Listener(Descriptor descriptor) : descriptor_(std::move(descriptor)) {}

  /// The next connection, as a blocking socket; "would block" when there is none.
  base::Result<Socket> accept() const;
  /// For whoever serves all who come. Where no file can be opened any more, the next one stays in
  /// the queue, and asking again at once would take a whole core: this waits a moment, or for
  /// `stop`.
  std::optional<Socket> accept_if_there_is_room(const Wake& stop) const;
  base::Result<SocketAddress> address() const;
  const Descriptor& descriptor() const { return descriptor_; }

 private:
  Descriptor descriptor_;
};

}  // namespace platform
