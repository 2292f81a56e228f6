#include "corvel/connect/dial_gateway.h"

#include <chrono>
#include <utility>

#include "base/trim.h"
#include "corvel/connect/far_target.h"
#include "corvel/servers/pairing.h"
#include "headless/gateway/image_channel.h"

namespace corvel {

using headless::GatewayAccess;
using headless::GatewayLinkError;
using headless::LinkResult;
using headless::MoreRoads;
using headless::MuxTransport;
using headless::Route;
using platform::Wake;

GatewayAccess gateway_access(std::string id, std::string fingerprint, std::string secret) {
  // Gateways may know no other platform.
  return {std::move(fingerprint), std::move(secret), {std::move(id), "ondrel Corvel", "windows"}};
}

GatewayLinkError GatewayWay::explain(GatewayLinkError error) {
  std::optional<SshFailure> failure = tunnel ? tunnel->failure() : std::nullopt;
  // A server may ban whoever goes on trying what can't succeed.
  return failure ? GatewayLinkError{std::move(failure->text), !failure->is_final} : error;
}

FarLink as_far_link(headless::GatewayLink link) {
  return {std::move(link.transport), link.allows_files ? FileAccess::Allowed : FileAccess::Refused};
}

namespace {

std::unexpected<GatewayLinkError> give_up(std::string text) {
  return std::unexpected(GatewayLinkError{std::move(text), false});
}

/// A way, and how to be known at its end.
struct KnownWay {
  GatewayWay way;
  GatewayAccess access;
};

// The server must still be the one that the user has chosen: it is looked up before each try.

LinkResult<KnownWay> find_way(const headless::Server& server, const std::string& config_dir,
                              const char* if_changed, const Wake&) {
  auto paired = read_paired_server(config_dir, server.id);
  if (!paired) return give_up(std::move(paired.error().text));
  if (paired->server != server) return give_up(if_changed);
  return KnownWay{{server.dial},
                  gateway_access(server.id, server.fingerprint, std::move(paired->secret))};
}

LinkResult<KnownWay> find_way(const SshRoute& route, const std::string& config_dir, const char*,
                              const Wake& cancel) {
  auto client = locate_openssh_client();
  if (!client) return give_up(std::move(client.error().text));
  auto key = resolve_route_profile(config_dir, route);
  if (!key) return give_up(std::move(key.error().text));
  GatewayWay way = TRY(open_ssh_way(*client, route, cancel));
  const profile::Pair& gateway = route.gateway;
  return KnownWay{std::move(way),
                  gateway_access(gateway.id, gateway.fingerprint, std::move(key->token))};
}

LinkResult<KnownWay> find_way(const FarTarget& target, const char* if_changed, const Wake& cancel) {
  return std::visit(
      [&](const auto& server) { return find_way(server, target.config_dir, if_changed, cancel); },
      target.server);
}

constexpr char pairing_changed[] = "Сопряжение изменено. Выберите сервер заново.";

}  // namespace

LinkResult<GatewayWay> open_ssh_way(const OpenSshClient& client, const SshRoute& route,
                                    const Wake& cancel) {
  const profile::Address& server = route.entry.route;
  if (auto good = validate_route_endpoint(route.gateway, server.port); !good)
    return give_up(std::move(good.error().text));
  base::Instant deadline = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  auto tunnel = open_ssh_gateway_tunnel(client, server.target, server.key, route.gateway.endpoint,
                                        {deadline, &cancel});
  if (!tunnel) return std::unexpected(GatewayLinkError{std::move(tunnel.error().text), true});
  headless::ConnectedRoad road{tunnel->take_socket(), deadline};
  return GatewayWay{std::move(road), *std::move(tunnel)};
}

LinkResult<FarLink> open_fleet_place(const std::shared_ptr<const FarTarget>& parent,
                                     const Route& place, const Wake& cancel) {
  bool is_own = place.id == own_place;
  auto [way, access] = TRY(find_way(*parent, is_own ? "Сервер изменён" : pairing_changed, cancel));
  MoreRoads more = more_roads(parent, place);
  auto link =
      is_own ? open_gateway_link(std::move(way.road), access, {}, &cancel, std::move(more))
             : open_gateway_place(std::move(way.road), access, place, &cancel, std::move(more));
  if (!link) return std::unexpected(way.explain(std::move(link.error())));
  FarLink opened = as_far_link(*std::move(link));
  if (way.tunnel) {
    way.tunnel->drop_files();
    opened.road = std::make_shared<SshTunnel>(*std::move(way.tunnel));
  }
  return opened;
}

MoreRoads more_roads(std::shared_ptr<const FarTarget> parent, Route place) {
  auto send_image = [parent](const headless::ImageRequest& request,
                             const Wake* cancel) -> LinkResult<std::string> {
    auto [way, access] = TRY(find_way(*parent, pairing_changed, *cancel));
    auto receipt = open_image_channel(std::move(way.road), access, request, cancel);
    if (!receipt) return std::unexpected(way.explain(std::move(receipt.error())));
    return receipt;
  };
  auto open_tunnel = [parent,
                      place = std::move(place)]() -> LinkResult<std::shared_ptr<MuxTransport>> {
    auto never = Wake::create();
    if (!never) return std::unexpected(GatewayLinkError{std::move(never.error().text), true});
    // What the pipe goes through must live as long as it does.
    auto link = std::make_shared<FarLink>(TRY(open_fleet_place(parent, place, *never)));
    return std::shared_ptr<MuxTransport>(link, link->transport.get());
  };
  return {.send_image = std::move(send_image), .open_tunnel = std::move(open_tunnel)};
}

FarRoute route_to_server(std::shared_ptr<const FarTarget> target) {
  FarRoute route{.label = target_label(*target),
                 .name = target_name(*target),
                 .id = target_id(*target),
                 .instance = target_instance(*target)};
  route.dial = [target = std::move(target)](const Wake& cancel) {
    return open_fleet_place(target, {own_place, 0}, cancel);
  };
  return route;
}

FarRoute route_to_place(std::shared_ptr<const FarTarget> parent,
                        const headless::gateway::Place& place) {
  if (place.route.id == own_place) return route_to_server(std::move(parent));
  return {.label = base::is_blank(place.name) ? place.route.id : place.name,
          .id = place.route.id,
          .dial = [parent = std::move(parent), route = place.route](const Wake& cancel) {
            return open_fleet_place(parent, route, cancel);
          }};
}

LinkResult<headless::gateway::Catalog> fetch_fleet_catalog(const FarTarget& parent,
                                                           const Wake& cancel) {
  auto [way, access] = TRY(find_way(parent, pairing_changed, cancel));
  auto catalog = fetch_gateway_catalog(std::move(way.road), access, &cancel);
  if (!catalog) return std::unexpected(way.explain(std::move(catalog.error())));
  return catalog;
}

}  // namespace corvel
