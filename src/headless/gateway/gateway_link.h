// The ways through a gateway: to the brain beside it, to those of the machines that it leads to,
// and to the list of these.
//
//   GatewayAccess access{server.fingerprint, key, {device_id, "ondrel Corvel", "windows"}};
//   LinkResult<GatewayLink> link = open_gateway_link(server.dial, access, {}, cancel);
//   if (!link) return report(link.error().text, link.error().retryable);
//   auto brain = MuxConnection::connect(link->transport, ...);
//
// Every call waits for the gateway. When another thread sets `cancel`, it stops at once with the
// text "far mux dial cancelled".
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "base/channel.h"
#include "base/result.h"
#include "headless/gateway/link_error.h"
#include "headless/mux/transport.h"
#include "headless/records/gateway.h"
#include "platform/os/socket.h"
#include "platform/os/wait.h"

namespace headless {

/// A socket that leads to a gateway already, such as the near end of a tunnel.
struct ConnectedRoad {
  platform::Socket socket;
  /// For the greeting; never more than 10 s from now.
  base::Instant deadline;
};
/// The gateway's host and port, joined by ":", or a socket that leads there.
using GatewayRoad = std::variant<std::string, ConnectedRoad>;

/// How the gateway knows us, and we it.
struct GatewayAccess {
  /// SHA-256 of its certificate, 64 hexadecimal digits. Nothing is sent to anybody else.
  std::string pin;
  /// The key that it has issued to this device, or at first an invitation's token.
  std::string token;
  gateway::AskedDevice device;
};

/// For the first link, with an invitation's token: somebody at the gateway has to let the device
/// in, which may take 190 s.
struct GatewayAdmission {
  /// Told once when the gateway waits for that.
  std::function<void()> pending;
  /// Set for an invitation that the owner has issued over SSH. Gets the gateway's nonce and has the
  /// owner answer it; an error means that the owner doesn't confirm this window.
  std::function<base::Result<>(std::string nonce)> confirm_owner;
  /// Keeps the key that the gateway issues; without it the device is unknown the next time.
  std::function<base::Result<>(const std::string& key)> save_key;
};

struct GatewayLink {
  /// The pipe to the brain.
  std::shared_ptr<MuxTransport> transport;
  bool allows_files = false;
  /// Names this link to the gateway's image channel; none where that takes no images.
  std::optional<std::string> image_grant;
};

/// To the brain beside the gateway.
LinkResult<GatewayLink> open_gateway_link(GatewayRoad road, const GatewayAccess& access,
                                          const std::optional<GatewayAdmission>& admission,
                                          const platform::Wake* cancel);
/// To the brain of another machine, exactly as the catalog lists it.
LinkResult<GatewayLink> open_gateway_place(GatewayRoad road, const GatewayAccess& access,
                                           const Route& place, const platform::Wake* cancel);
LinkResult<gateway::Catalog> fetch_gateway_catalog(GatewayRoad road, const GatewayAccess& access,
                                                   const platform::Wake* cancel);

}  // namespace headless
