// The way over SSH to a gateway: who logs in where, and which gateway must answer there.
//
//   SshRoute route = TRY(find_ssh_route(config_dir, route_id));
//   FolderWatcher watcher = TRY(start_owner_watch(config_dir, route, guard));
//   profile::Key key = TRY(resolve_route_profile(config_dir, route));    // before each dial
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/sha256.h"
#include "corvel/profile/folder_watcher.h"
#include "corvel/servers/access_guard.h"
#include "corvel/servers/ssh_profiles.h"

namespace corvel {

struct SshRoute {
  /// As it was saved when the route was taken.
  profile::Entry entry;
  /// The entry's own pair, or one that is about to take its place.
  profile::Pair gateway;

  bool is_paired() const { return entry.pair == gateway; }
};

/// The way to a gateway that this client is paired with.
base::Result<SshRoute> find_ssh_route(const std::string& config_dir, std::string_view route_id);

/// "login@host:22"
std::string ssh_target_destination(const profile::SshTarget& target);
/// "login@host:22 · main:7000"
std::string format_ssh_destination(const profile::Address& route);
/// Two routes with the same digest lead the same way to the same gateway. None where a path in the
/// route is no text.
std::optional<base::Sha256> route_identity_digest(const SshRoute& route);

/// The key to show to the gateway. An error when the saved profile is another one by now.
base::Result<profile::Key> resolve_route_profile(const std::string& config_dir,
                                                 const SshRoute& route);

/// Registers the guard under the route and revokes it once the saved profile is another one.
/// A pairing with the route's gateway may be saved meanwhile.
base::Result<FolderWatcher> start_owner_watch(const std::string& config_dir, const SshRoute& route,
                                              std::shared_ptr<AccessGuard> guard);

}  // namespace corvel
