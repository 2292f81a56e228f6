/*
 * Opens an SSH way to the gateway, presents the invitation's token there and stores the key that
 * comes back. The gateway link drives the exchange through two callbacks, one for the owner's
 * confirmation and one that saves the key. A stop request revokes the guard, which wakes the
 * waiting calls. The result depends first on whether the key was stored, and only then on how the
 * link ended.
 */
#include "corvel/connect/ssh_pairing.h"

#include <memory>
#include <utility>

#include "corvel/connect/dial_gateway.h"
#include "corvel/connect/far_target.h"

namespace corvel {

using base::refuse;
using base::Result;

Result<> open_headless_ssh_session(OwnerPairing pairing, std::stop_token cancel) {
  const auto* route = std::get_if<SshRoute>(&pairing.owner.server);
  const std::string& config_dir = pairing.owner.config_dir;
  if (!route) return refuse("Требуется профиль SSH владельца");
  if (!pairing.token)
    return refuse("Уже сопряжено. Откройте сервер из списка после выхода из терминала.");
  OpenSshClient client = TRY(locate_openssh_client());

  auto guard = std::make_shared<AccessGuard>();
  // Tied to the guard before the stop callback exists: for a token that is already stopped, the
  // callback runs in its constructor, and its revoke has to reach this wake.
  auto called_off = TRY(wake_on_revoke(*guard));
  std::stop_callback stop(std::move(cancel), [&] { guard->revoke(); });
  FolderWatcher watcher = TRY(start_owner_watch(config_dir, *route, guard));

  bool is_paired = false;
  // The reason why the key couldn't be stored, kept apart because the link reports a failure of
  // its own.
  std::optional<std::string> not_kept;
  headless::GatewayAdmission admission{.confirm_owner = std::move(pairing.confirm),
                                       .save_key = [&](const std::string& key) -> Result<> {
                                         Result<> kept = store_pairing(
                                             config_dir, route->entry, route->gateway, key,
                                             [&] { return guard->is_revoked(); });
                                         is_paired = kept.has_value();
                                         if (!kept) not_kept = kept.error().text;
                                         return kept;
                                       }};
  auto failure = [&]() -> std::optional<headless::GatewayLinkError> {
    auto way = open_ssh_way(client, *route, *called_off);
    if (!way) return std::move(way.error());
    const profile::Pair& gateway = route->gateway;
    auto access = gateway_access(gateway.id, gateway.fingerprint, *std::move(pairing.token));
    auto link = open_gateway_link(std::move(way->road), access, admission, called_off.get());
    if (!link) return way->explain(std::move(link.error()));
    link->transport->close();
    return std::nullopt;
  }();
  // What counts is the key, even where no brain runs behind the gateway.
  if (is_paired || !failure) return {};
  // Comes after the check of `is_paired`, so a stop that arrives once the key is stored doesn't
  // turn a finished pairing into a cancelled one.
  if (guard->is_revoked()) return refuse("Операция отменена");
  return refuse(not_kept ? *std::move(not_kept) : std::move(failure->text));
}

}  // namespace corvel
