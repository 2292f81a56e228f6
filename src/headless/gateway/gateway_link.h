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
  /// Until when the gateway must let itself be greeted; never more than 10 s from now.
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

struct ImageRequest;

/// More connections to the same place. Whoever dialed the first one knows the way: over SSH each
/// needs a tunnel of its own.
struct MoreRoads {
  /// Sends an image, through open_image_channel(). None where no images can be pasted.
  std::function<LinkResult<std::string>(const ImageRequest& request, const platform::Wake* cancel)>
      send_image;
  /// One more pipe to the brain.
  std::function<LinkResult<std::shared_ptr<MuxTransport>>()> open_tunnel;
};

struct GatewayLink {
  /// The pipe to the brain, with the place for pasted images that belongs to it.
  std::shared_ptr<MuxTransport> transport;
  bool allows_files = false;
  /// Names this link to the gateway's image channel; none where that takes no images.
  std::optional<std::string> image_grant;
};

/// The way to the brain beside the gateway.
LinkResult<GatewayLink> open_gateway_link(GatewayRoad road, const GatewayAccess& access,
                                          const std::optional<GatewayAdmission>& admission,
                                          const platform::Wake* cancel, MoreRoads more = {});
/// The way to the brain of another machine, exactly as the catalog lists it.
LinkResult<GatewayLink> open_gateway_place(GatewayRoad road, const GatewayAccess& access,
                                           const Route& place, const platform::Wake* cancel,
                                           MoreRoads more = {});
LinkResult<gateway::Catalog> fetch_gateway_catalog(GatewayRoad road, const GatewayAccess& access,
                                                   const platform::Wake* cancel);

}  // namespace headless
