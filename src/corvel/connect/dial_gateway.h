// One try to reach a server's gateway, directly or over SSH, and what lies behind it: the server's
// own brain, those of the machines that it leads to, and the list of these.
//
// Each returns as soon as `cancel` is set.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "corvel/backend/worker_handle.h"
#include "corvel/connect/far_connection.h"
#include "corvel/ssh/tunnel.h"
#include "headless/gateway/gateway_link.h"

namespace corvel {

/// The place that is the server itself.
inline constexpr char own_place[] = "local";

headless::LinkResult<FarLink> open_fleet_place(const std::shared_ptr<const FarTarget>& parent,
                                               const headless::Route& place,
                                               const platform::Wake& cancel);
/// Further ways to the same brain, for pasted pictures and more pipes. Each looks the server up
/// anew.
headless::MoreRoads more_roads(std::shared_ptr<const FarTarget> parent, headless::Route place);
/// The way to a place as a worker needs it. A machine has no name that the user could change: it
/// has the one that the catalog gives it.
FarRoute route_to_place(std::shared_ptr<const FarTarget> parent,
                        const headless::gateway::Place& place);
FarRoute route_to_server(std::shared_ptr<const FarTarget> target);

headless::LinkResult<headless::gateway::Catalog> fetch_fleet_catalog(const FarTarget& parent,
                                                                     const platform::Wake& cancel);

// ---- For those who come with an invitation, and not with a key ----

/// How this client introduces itself. `id` is the server's, in the client's own files.
headless::GatewayAccess gateway_access(std::string id, std::string fingerprint, std::string secret);

/// A way to a gateway that can be spoken to.
struct GatewayWay {
  headless::GatewayRoad road;
  /// Runs for as long as the way is needed; none where the gateway is reached directly.
  std::optional<SshTunnel> tunnel = {};

  /// Why nobody answered: `ssh` may know better than the link.
  headless::GatewayLinkError explain(headless::GatewayLinkError error);
};
FarLink as_far_link(headless::GatewayLink link);
headless::LinkResult<GatewayWay> open_ssh_way(const OpenSshClient& client, const SshRoute& route,
                                              const platform::Wake& cancel);

}  // namespace corvel
