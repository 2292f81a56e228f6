// An IP address in the form that the system's socket calls take.
#pragma once
#include <sys/socket.h>

#include "platform/os/socket.h"

namespace platform {

struct SystemAddress {
  SystemAddress() = default;
  explicit SystemAddress(const SocketAddress& from);
  /// Fails for an address of another family.
  base::Result<SocketAddress> to_socket_address() const;

  sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }

  sockaddr_storage storage{};
  socklen_t length = sizeof storage;
};

}  // namespace platform
