/*
 * Looks up names, connects and listens with system sockets, and returns failures as results. The
 * two kinds of connect keep their deadline differently: one to a network address begins without
 * blocking and is then waited for, one to a Unix socket blocks under a time limit set on the
 * socket. Callers reach all this through a pointer that first leads to the real network.
 */
#include "platform/os/network.h"

#include <netdb.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/un.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <memory>

#include "platform/os/socket_address.h"
#include "platform/os/wait.h"

namespace platform {

using base::ErrorKind;
using base::Instant;
using base::Result;

namespace {

// Initialised before any code runs, as is the pointer to it, so other static initialisers can
// already use the network.
constinit Network real_network;

Result<Descriptor> new_socket(int family, int type) {
  Descriptor socket(::socket(family, type | SOCK_CLOEXEC, 0));
  if (!socket) return last_failure();
  return socket;
}

Result<sockaddr_un> unix_address(const std::string& path) {
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  // Equal is too long as well, because one byte must remain for the zero at the end. The
  // initialiser above has already set it.
  if (path.size() >= sizeof address.sun_path)
    return std::unexpected(base::system_error(ENAMETOOLONG));
  std::memcpy(address.sun_path, path.data(), path.size());
  return address;
}

Result<Listener> start_listening(Descriptor socket) {
  if (listen(socket.number(), SOMAXCONN) != 0) return last_failure();
  return Listener(std::move(socket));
}

/// How a connect that was begun without waiting ended.
Result<> finish_connect(const Descriptor& socket, Instant deadline) {
  if (TRY(wait_for(socket, Want::Write, deadline)) == Waited::TimedOut) {
    return std::unexpected(base::system_error(ETIMEDOUT));
  }
  // Being writable tells only that the attempt has ended. Whether it succeeded or was refused,
  // say, is read from SO_ERROR.
  int error = 0;
  socklen_t length = sizeof error;
  if (getsockopt(socket.number(), SOL_SOCKET, SO_ERROR, &error, &length) != 0)
    return last_failure();
  if (error != 0) return std::unexpected(base::system_error(error));
  return {};
}

void limit_waiting(const Descriptor& socket, std::chrono::microseconds limit) {
  // Split into whole seconds and the rest: 1,250,000 microseconds become 1 and 250,000.
  auto seconds = std::chrono::floor<std::chrono::seconds>(limit);
  timeval time{seconds.count(), (limit - seconds).count()};
  setsockopt(socket.number(), SOL_SOCKET, SO_SNDTIMEO, &time, sizeof time);
}

}  // namespace

constinit std::atomic<Network*> Network::in_force{&real_network};

Result<std::vector<SocketAddress>> Network::resolve(const std::string& host, uint16_t port) {
  addrinfo hints{};
  // Without a socket type each address would be listed several times, once for each type.
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  int error = getaddrinfo(host.c_str(), nullptr, &hints, &found);
  // Here the cause is in errno. The other codes are the resolver's own and have their own texts.
  if (error == EAI_SYSTEM) return last_failure();
  if (error != 0) return base::fail(ErrorKind::NotFound, gai_strerror(error), error);
  std::unique_ptr<addrinfo, void (*)(addrinfo*)> owned(found, freeaddrinfo);

  std::vector<SocketAddress> addresses;
  for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
    SystemAddress address;
    std::memcpy(&address.storage, entry->ai_addr, entry->ai_addrlen);
    if (auto readable = address.to_socket_address()) {
      // The lookup was given no service, so the port in its answers is 0.
      readable->port = port;
      addresses.push_back(*readable);
    }
  }
  return addresses;
}

Result<Socket> Network::connect(const SocketAddress& address, Instant deadline) {
  SystemAddress system(address);
  Socket socket(TRY(new_socket(system.storage.ss_family, SOCK_STREAM | SOCK_NONBLOCK)));
  if (::connect(socket.descriptor().number(), system.get(), system.length) != 0) {
    // After EINTR the attempt goes on in the background, just as after EINPROGRESS, so both are
    // waited for. Calling connect again would not restart it.
    if (errno != EINPROGRESS && errno != EINTR) return last_failure();
    TRY(finish_connect(socket.descriptor(), deadline));
  }
  // Non-blocking mode served only to keep the deadline.
  TRY(socket.set_blocking(true));
  return socket;
}

Result<Socket> Network::connect(const std::string& path, Instant deadline) {
  sockaddr_un address = TRY(unix_address(path));
  Descriptor socket = TRY(new_socket(AF_UNIX, SOCK_STREAM));
  // Waits only where the listener's queue is full, and there can't be polled.
  // A limit of 0 would mean none.
  auto left = std::chrono::ceil<std::chrono::microseconds>(deadline - Instant::clock::now());
  // A deadline that has passed leaves a negative time, say -5 ms, which is raised to 1 microsecond
  // and so fails soon instead of waiting forever.
  limit_waiting(socket, std::max(left, std::chrono::microseconds(1)));
  if (::connect(socket.number(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
    // EAGAIN is how a Unix socket reports that the limit ran out or the queue stayed full.
    return std::unexpected(base::system_error(errno == EAGAIN ? ETIMEDOUT : errno));
  }
  // The limit would otherwise hold for every later write on this connection. Zero lifts it.
  limit_waiting(socket, {});
  return Socket(std::move(socket));
}

Result<Listener> Network::listen(const SocketAddress& address) {
  SystemAddress system(address);
  Descriptor socket = TRY(new_socket(system.storage.ss_family, SOCK_STREAM | SOCK_NONBLOCK));
  // A server that was started again gets its old port, though old connections linger there.
  int on = 1;
  setsockopt(socket.number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (bind(socket.number(), system.get(), system.length) != 0) return last_failure();
  return start_listening(std::move(socket));
}

Result<Listener> Network::listen(const std::string& path) {
  sockaddr_un address = TRY(unix_address(path));
  Descriptor socket = TRY(new_socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK));
  fchmod(socket.number(), 0600);  // before bind(), which makes the file with this mode
  if (bind(socket.number(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    return last_failure();
  return start_listening(std::move(socket));
}

Result<> Network::test_own_address(const SocketAddress& address) {
  SystemAddress system(address);
  // Binding fails for an address that the machine doesn't have. A datagram socket sends nothing
  // here, and a TCP listener on the same port doesn't get in its way.
  Descriptor socket = TRY(new_socket(system.storage.ss_family, SOCK_DGRAM));
  if (bind(socket.number(), system.get(), system.length) != 0) return last_failure();
  return {};
}

}  // namespace platform
