// The way to a gateway up to the point where it can be greeted: a socket, encryption towards
// exactly one certificate, and a WebSocket that speaks exactly one protocol.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "headless/gateway/gateway_link.h"
#include "headless/gateway/link_deadline.h"
#include "platform/web/websocket.h"

namespace headless {

/// The protocols that a gateway speaks, one on each connection.
namespace subprotocol {
inline constexpr std::string_view link = "ondrel.corvel.headless.v1";
inline constexpr std::string_view places = "ondrel.corvel.headless.v2";
inline constexpr std::string_view image = "ondrel.corvel.image.v1";
}  // namespace subprotocol

/// A gateway that waits for the greeting.
struct DialedGateway {
  platform::WebSocket socket;
  LinkDeadline deadline;
  /// Names the link that begins here to the gateway's image channel.
  std::optional<std::string> image_grant;
};

/// Takes 10 s at most.
LinkResult<DialedGateway> dial_gateway(GatewayRoad road, const GatewayAccess& access,
                                       std::string_view subprotocol, const platform::Wake* cancel);

}  // namespace headless
