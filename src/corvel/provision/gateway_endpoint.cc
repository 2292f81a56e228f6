#include "corvel/provision/gateway_endpoint.h"

#include <algorithm>

#include "base/ascii.h"

namespace corvel {

using base::refuse;

using headless::owner::AdminSnapshot;
using platform::SocketAddress;

base::Result<SocketAddress> loopback_bind_addr(const AdminSnapshot& server) {
  const bool is_ipv6 = server.address.contains(':');
  auto address =
      SocketAddress::parse(is_ipv6 ? "[" + server.address + "]:1" : server.address + ":1");
  if (!address || address->scope != 0) return refuse("Недопустимый ответ службы Headless");
  if (address->is_unspecified())
    address = SocketAddress::parse(address->is_ipv6 ? "[::1]:1" : "127.0.0.1:1");
  if (!address->is_loopback())
    return refuse("Этот шлюз не слушает loopback. Привязка службы не изменена.");
  address->port = server.port;
  return *address;
}

bool endpoint_matches_host(const headless::profile::Pair& pair, const AdminSnapshot& server) {
  return loopback_bind_addr(server) == pair.endpoint &&
         std::ranges::equal(pair.fingerprint, server.fingerprint, {}, base::ascii_lower,
                            base::ascii_lower);
}

}  // namespace corvel
