/*
 * Turns a saved source into the paired server behind it, and answers the same questions for a
 * server reached directly and for one reached over SSH. find_far_target() reads the record once
 * and hands out a shared, constant target. The target functions then visit its variant and leave
 * the choice to an overload for each kind. watch_far_target() ties an access guard to the saved
 * record, and wake_on_revoke() lets a blocked wait notice that the guard was revoked.
 */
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
    // Copied out before the entry is moved: the braces below are evaluated from left to right, so
    // `entry.pair` would be read after the move.
    profile::Pair gateway = *entry.pair;
    return std::make_shared<const FarTarget>(SshRoute{std::move(entry), std::move(gateway)},
                                             config_dir);
  }
  // Other kinds of source, such as a machine behind a server, are no target of their own.
  return std::unexpected(invalid_pool_record());
}

// ---- A function for each kind of server: for a new kind the compiler asks for them ----

namespace {

const std::string& id_of(const Server& server) {
  return server.id;
}
const std::string& id_of(const SshRoute& route) {
  return route.entry.route.id;
}

std::string label_of(const Server& server) {
  return server.dial;
}
std::string label_of(const SshRoute& route) {
  return format_ssh_destination(route.entry.route);
}

std::string name_key_of(const Server& server) {
  return wss_name_key(server.id);
}
std::string name_key_of(const SshRoute& route) {
  return ssh_name_key(route.entry.route.id);
}

// No particular instance is demanded here, whereas an SSH profile names the one it belongs to.
std::optional<std::string> wanted_instance(const Server&) {
  return std::nullopt;
}
std::optional<std::string> wanted_instance(const SshRoute& route) {
  return route.entry.route.instance;
}

Result<FolderWatcher> watch(const Server& server, const std::string& config_dir,
                            const std::shared_ptr<AccessGuard>& guard) {
  // The guard is registered before the watch starts, so it can already be found by its key while
  // the watch is being set up.
  register_access_guard(guard, access_key(headless::FarWss{server.id}));
  return watch_server_list(config_dir, server, guard);
}
Result<FolderWatcher> watch(const SshRoute& route, const std::string& config_dir,
                            const std::shared_ptr<AccessGuard>& guard) {
  return start_owner_watch(config_dir, route, guard);
}

}  // namespace

const std::string& target_id(const FarTarget& target) {
  // The return type is spelled out because the lambda would otherwise return a copy, and the
  // caller a reference to a dead string. The reference lasts as long as the target.
  return std::visit([](const auto& server) -> const std::string& { return id_of(server); },
                    target.server);
}

std::string target_label(const FarTarget& target) {
  return std::visit([](const auto& server) { return label_of(server); }, target.server);
}

std::string target_name(const FarTarget& target) {
  return std::visit([](const auto& server) { return name_key_of(server); }, target.server);
}

std::optional<std::string> target_instance(const FarTarget& target) {
  return std::visit([](const auto& server) { return wanted_instance(server); }, target.server);
}

Result<FolderWatcher> watch_far_target(const FarTarget& target,
                                       const std::shared_ptr<AccessGuard>& guard) {
  return std::visit([&](const auto& server) { return watch(server, target.config_dir, guard); },
                    target.server);
}

Result<std::shared_ptr<const platform::Wake>> wake_on_revoke(AccessGuard& guard) {
  auto wake = std::make_shared<const platform::Wake>(TRY(platform::Wake::create()));
  // The hook holds its own share of the wake, so a revoke still has something to set after the
  // caller has let go of it.
  guard.set_revoke_hook([wake] { wake->set(); });
  return wake;
}

}  // namespace corvel
