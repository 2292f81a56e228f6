#include "corvel/connect/far_target.h"

#include "corvel/servers/connection_names.h"
#include "corvel/servers/pairing.h"
#include "corvel/servers/source.h"

namespace corvel {

using base::Result;
using headless::Server;

Result<std::shared_ptr<const FarTarget>> find_far_target(const std::string& config_dir,
                                                         const headless::SourceKind& source) {
  if (const auto* wss = std::get_if<headless::FarWss>(&source)) {
    PairedServer paired = TRY(read_paired_server(config_dir, wss->server_id));
    return std::make_shared<const FarTarget>(std::move(paired.server), config_dir);
  }
  if (const auto* ssh = std::get_if<headless::FarSsh>(&source)) {
    profile::Entry entry = TRY(find_management_profile(config_dir, ssh->route_id));
    if (!entry.pair)
      return base::fail(base::ErrorKind::Other, "Профиль SSH ещё не сопряжён для терминала.");
    profile::Pair gateway = *entry.pair;
    return std::make_shared<const FarTarget>(SshRoute{std::move(entry), std::move(gateway)},
                                             config_dir);
  }
  return std::unexpected(invalid_pool_record());
}

const std::string& target_id(const FarTarget& target) {
  const auto* route = std::get_if<SshRoute>(&target.server);
  return route ? route->entry.route.id : std::get<Server>(target.server).id;
}

std::string target_label(const FarTarget& target) {
  const auto* route = std::get_if<SshRoute>(&target.server);
  return route ? format_ssh_destination(route->entry.route) : std::get<Server>(target.server).dial;
}

std::string target_name(const FarTarget& target) {
  bool is_ssh = std::holds_alternative<SshRoute>(target.server);
  return is_ssh ? ssh_name_key(target_id(target)) : wss_name_key(target_id(target));
}

Result<FolderWatcher> watch_far_target(const FarTarget& target,
                                       const std::shared_ptr<AccessGuard>& guard) {
  if (const auto* route = std::get_if<SshRoute>(&target.server))
    return start_owner_watch(target.config_dir, *route, guard);
  const Server& server = std::get<Server>(target.server);
  register_access_guard(guard, access_key(headless::FarWss{server.id}));
  return watch_server_list(target.config_dir, server, guard);
}

Result<std::shared_ptr<const platform::Wake>> wake_on_revoke(AccessGuard& guard) {
  auto wake = std::make_shared<const platform::Wake>(TRY(platform::Wake::create()));
  guard.set_revoke_hook([wake] { wake->set(); });
  return wake;
}

}  // namespace corvel
