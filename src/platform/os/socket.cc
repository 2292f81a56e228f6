/*
 * Wraps the system's socket calls and converts addresses between the program's form, the system's
 * form and text. SocketAddress keeps its IP bytes in network order and its port in the machine's
 * order; SystemAddress swaps the port on the way in and out. Reading, writing and accepting start
 * again when a signal interrupts them, and other failures go back to the caller as errors, taken
 * from errno right after the call.
 */
#include "platform/os/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <charconv>

#include "platform/os/socket_address.h"
#include "platform/os/wait.h"

namespace platform {

using base::Result;

namespace {

// Takes the whole text or nothing. For the unsigned types used here from_chars accepts no sign or
// space, and it reports overflow: as uint16_t "0080" gives 80, while "65536", "+80", "80x" and ""
// give nothing.
template <class Number>
std::optional<Number> parse_number(std::string_view digits) {
  Number number = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  if (digits.empty() || error != std::errc() || end != digits.data() + digits.size())
    return std::nullopt;
  return number;
}

// Cuts the scope off the host: "fe80::1%3" gives 3 and leaves "fe80::1". Without a percent sign
// the scope is 0, but "fe80::1%" has no number after it and is an error.
std::optional<uint32_t> take_scope(std::string_view& host) {
  size_t percent = host.find('%');
  if (percent == host.npos) return 0;
  auto scope = parse_number<uint32_t>(host.substr(percent + 1));
  host = host.substr(0, percent);
  return scope;
}

using AddressCall = int (*)(int, sockaddr*, socklen_t*);

// The length goes in as the room there is and comes back as the size of the address.
Result<SocketAddress> ask_address(const Descriptor& socket, AddressCall call) {
  SystemAddress address;
  if (call(socket.number(), address.get(), &address.length) != 0) return last_failure();
  return address.to_socket_address();
}

}  // namespace

SystemAddress::SystemAddress(const SocketAddress& from) {
  if (from.is_ipv6) {
    auto& ipv6 = reinterpret_cast<sockaddr_in6&>(storage);
    ipv6.sin6_family = AF_INET6;
    ipv6.sin6_port = htons(from.port);
    ipv6.sin6_scope_id = from.scope;
    std::copy_n(from.ip.begin(), 16, ipv6.sin6_addr.s6_addr);
    length = sizeof ipv6;
  } else {
    auto& ipv4 = reinterpret_cast<sockaddr_in&>(storage);
    ipv4.sin_family = AF_INET;
    ipv4.sin_port = htons(from.port);
    std::copy_n(from.ip.begin(), 4, reinterpret_cast<uint8_t*>(&ipv4.sin_addr));
    // The system expects the size of the family's own structure here, not that of the whole
    // storage.
    length = sizeof ipv4;
  }
}

Result<SocketAddress> SystemAddress::to_socket_address() const {
  SocketAddress address;
  if (storage.ss_family == AF_INET6) {
    const auto& ipv6 = reinterpret_cast<const sockaddr_in6&>(storage);
    address.is_ipv6 = true;
    address.port = ntohs(ipv6.sin6_port);
    address.scope = ipv6.sin6_scope_id;
    std::copy_n(ipv6.sin6_addr.s6_addr, 16, address.ip.begin());
    return address;
  }
  // A Unix socket's address ends here, for example.
  if (storage.ss_family != AF_INET) return std::unexpected(base::system_error(EAFNOSUPPORT));
  const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(storage);
  address.port = ntohs(ipv4.sin_port);
  std::copy_n(reinterpret_cast<const uint8_t*>(&ipv4.sin_addr), 4, address.ip.begin());
  return address;
}

std::optional<SocketAddress> SocketAddress::parse(std::string_view text) {
  // The last colon, since an IPv6 address has colons itself. "::1:80" is split into "::1" and 80
  // but still fails: without brackets the host is read as IPv4.
  size_t colon = text.rfind(':');
  if (colon == text.npos) return std::nullopt;
  auto port = parse_number<uint16_t>(text.substr(colon + 1));
  if (!port) return std::nullopt;

  SocketAddress address{.port = *port};
  std::string_view host = text.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) {
    host = host.substr(1, host.size() - 2);
    auto scope = take_scope(host);
    if (!scope) return std::nullopt;
    address.is_ipv6 = true;
    address.scope = *scope;
  }
  if (host.contains('\0')) return std::nullopt;
  int family = address.is_ipv6 ? AF_INET6 : AF_INET;
  if (inet_pton(family, std::string(host).c_str(), address.ip.data()) != 1) return std::nullopt;
  return address;
}

std::string SocketAddress::text() const {
  char host[INET6_ADDRSTRLEN];
  inet_ntop(is_ipv6 ? AF_INET6 : AF_INET, ip.data(), host, sizeof host);
  if (!is_ipv6) return fmt::format("{}:{}", host, port);
  // Scope 0 means none and is left out, so that parse() gives back an equal address.
  return scope ? fmt::format("[{}%{}]:{}", host, scope, port) : fmt::format("[{}]:{}", host, port);
}

bool SocketAddress::is_loopback() const {
  // For IPv6 only ::1, with 15 zero bytes and a final 1; an IPv4 address mapped into IPv6 doesn't
  // count. For IPv4 it is all of 127.x.x.x.
  return is_ipv6 ? std::ranges::count(ip, 0) == 15 && ip[15] == 1 : ip[0] == 127;
}

bool SocketAddress::is_unspecified() const {
  // Works for IPv4 as well, because the 12 bytes it doesn't use stay zero.
  return std::ranges::count(ip, 0) == 16;
}

bool SocketAddress::is_multicast() const {
  // IPv4 multicast runs from 224 to 239, whose upper four bits are 0xE: 239 is 0xEF, but 240 is
  // 0xF0.
  return is_ipv6 ? ip[0] == 0xFF : ip[0] >> 4 == 0xE;
}

Result<size_t> Socket::read(std::span<char> buffer) const {
  while (true) {
    ssize_t count = recv(descriptor_.number(), buffer.data(), buffer.size(), 0);
    if (count >= 0) return static_cast<size_t>(count);
    if (errno != EINTR) return last_failure();
  }
}

Result<size_t> Socket::write(std::string_view bytes) const {
  while (true) {
    // Without this flag, writing to a closed connection raises SIGPIPE, which by default ends the
    // process; with it the call fails with EPIPE.
    ssize_t count = send(descriptor_.number(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count >= 0) return static_cast<size_t>(count);
    if (errno != EINTR) return last_failure();
  }
}

// A failure may come after some of the bytes have left, and the caller isn't told how many.
Result<> Socket::write_all(std::string_view bytes) const {
  while (!bytes.empty()) bytes.remove_prefix(TRY(write(bytes)));
  return {};
}

// Acts on the connection, not on the handle: duplicates are affected too, and the descriptor stays
// open until its owner closes it.
void Socket::shut_down(Ways ways) const {
  shutdown(descriptor_.number(),
           ways == Ways::Sending ? SHUT_WR : SHUT_RDWR);  // fails when the peer is gone already
}

Result<Socket> Socket::duplicate() const {
  return Socket(TRY(descriptor_.duplicate()));
}

Result<> Socket::set_blocking(bool blocking) const {
  int flags = fcntl(descriptor_.number(), F_GETFL);
  flags = blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK;
  if (fcntl(descriptor_.number(), F_SETFL, flags) != 0) return last_failure();
  return {};
}

Result<> Socket::set_no_delay() const {
  int on = 1;
  if (setsockopt(descriptor_.number(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) != 0)
    return last_failure();
  return {};
}

Result<SocketAddress> Socket::local_address() const {
  return ask_address(descriptor_, getsockname);
}
Result<SocketAddress> Socket::peer_address() const {
  return ask_address(descriptor_, getpeername);
}

// Linux records these credentials when the peer calls connect() or listen(), so a later change of
// its user doesn't show.
Result<uid_t> Socket::peer_user() const {
  ucred peer{};
  socklen_t length = sizeof peer;
  if (getsockopt(descriptor_.number(), SOL_SOCKET, SO_PEERCRED, &peer, &length) != 0)
    return last_failure();
  return peer.uid;
}

Result<Socket> Listener::accept() const {
  while (true) {
    // Close-on-exec is set in the same step, so no program started meanwhile by another thread
    // inherits the connection. On Linux the new socket doesn't take over the listener's
    // non-blocking mode.
    Descriptor accepted(accept4(descriptor_.number(), nullptr, nullptr, SOCK_CLOEXEC));
    if (accepted) return Socket(std::move(accepted));
    // A caller that gave up while it waited is no reason to stop listening.
    if (errno != EINTR && errno != ECONNABORTED) return last_failure();
  }
}

// Pauses up to 100 ms after any failure of accept(), "would block" included. An empty result
// therefore means "look at `stop`, then try again".
std::optional<Socket> Listener::accept_if_there_is_room(const Wake& stop) const {
  if (Result<Socket> socket = accept()) return *std::move(socket);
  const base::Instant pause_end = base::Instant::clock::now() + std::chrono::milliseconds(100);
  (void)wait_for(stop.descriptor(), Want::Read, pause_end);
  return {};
}

Result<SocketAddress> Listener::address() const {
  return ask_address(descriptor_, getsockname);
}

}  // namespace platform
