/*
 * Turns an owner session into four display lines in a fixed order: SSH destination, owner UID, key
 * fingerprint and control protocol.
 */
#include <fmt/format.h>

#include "corvel/owner/owner_session.h"
#include "corvel/servers/ssh_route.h"

namespace corvel {

static std::string_view protocol_text(OwnerProtocol protocol) {
  switch (protocol) {
    case OwnerProtocol::V3: return "owner/3";
    case OwnerProtocol::V2: return "owner/2 (режим совместимости)";
    case OwnerProtocol::V1: return "owner/1 (базовый режим)";
  }
  // The switch has no default, so a protocol value outside the three cases is undefined behaviour
  // here. A new enumerator needs its own case.
  std::unreachable();
}

std::array<std::string, 4> owner_session_lines(const OwnerSession& session) {
  const headless::profile::Address& route = session.profile.route;
  return {"Профиль SSH: " + format_ssh_destination(route),
          fmt::format("UID владельца: {}", route.uid), "SSH SHA-256: " + route.key.fingerprint,
          fmt::format("Протокол управления: {}", protocol_text(session.protocol))};
}

}  // namespace corvel
