/*
 * Checks the host meant for an invitation and refuses what other devices can't reach. The text is
 * normalized first; if it then parses as an address, its kind decides, otherwise it is treated as
 * a name. Addresses are returned in normal form, names as validate_text() gave them.
 */
#include "corvel/server_settings/invite_host.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "corvel/server_pages/typed_text.h"
#include "headless/records/invitation.h"
#include "platform/os/socket.h"

namespace corvel {

using base::Result;
using platform::SocketAddress;

static bool is_reachable(const SocketAddress& address) {
  return !address.is_loopback() && !address.is_unspecified() && !address.is_multicast();
}

Result<std::string> validate_invite_host(std::string_view text) {
  const std::string host = TRY(validate_text(text));
  const auto refused = base::fail(base::ErrorKind::InvalidData,
                                  "Укажите доступное устройству имя или IP-адрес. Для этой Corvel "
                                  "используйте частное сопряжение по SSH.");
  std::optional<std::string> normal = headless::normalize_pairing_host(host);
  if (!normal) return refused;

  if (auto address = SocketAddress::parse(*normal + ":1")) {
    // An IPv4 address in an IPv6 one is the same address.
    constexpr std::string_view mapped = "[::ffff:";
    if (address->is_ipv6 && normal->starts_with(mapped) && normal->contains('.')) {
      *normal = normal->substr(mapped.size(), normal->size() - mapped.size() - 1);
      address = SocketAddress::parse(*normal + ":1");
    }
    if (!address || !is_reachable(*address)) return refused;
    // IPv6 addresses are returned without their brackets.
    return address->is_ipv6 ? normal->substr(1, normal->size() - 2) : *normal;
  }

  // The first label decides, so "localhost.lan" is refused too.
  std::string first = normal->substr(0, normal->find('.'));
  if (first == "localhost") return refused;
  return host;
}

}  // namespace corvel
