/*
 * Takes a route from a saved, paired profile and later checks that the files still agree with it.
 * A route is a copy that can grow old, so resolve_route_profile reads the profile and key again on
 * each call, and start_owner_watch keeps comparing while a connection lives. Both go by the route
 * and the pair, so a new alias disturbs neither.
 */
#include "corvel/servers/ssh_route.h"

#include <fmt/format.h>

#include "corvel/servers/guard_watcher.h"
#include "headless/records/path_text.h"

namespace corvel {

using base::Result;
using profile::Address;
using profile::Entry;
using profile::Key;

namespace {

/// Is the saved profile the route's? A pairing that is being saved changes nothing of it.
bool profile_still_matches(const std::string& config_dir, const SshRoute& route) {
  // A profile that can't be read counts as no match.
  auto saved = find_management_profile(config_dir, route.entry.route.id);
  return saved && saved->route == route.entry.route &&
         (saved->pair == route.entry.pair || saved->pair == route.gateway);
}

/// Writes down that the key is for the route as it is now. It is in use either way.
void settle_key(const std::string& config_dir, const SshRoute& route, Key& key) {
  // The caller's key is changed even if the lock or the write fails; a later call can settle the
  // file.
  key.route = route.entry.route;
  key.previous.reset();
  auto lock = lock_server_list(config_dir);
  // Somebody may have changed the profile, or forgotten it, since the key was read.
  if (lock && profile_still_matches(config_dir, route) &&
      read_profile_key_file(config_dir, route.entry.route, route.gateway)) {
    (void)write_pair_route_record(*lock, key);
  }
}

}  // namespace

Result<SshRoute> find_ssh_route(const std::string& config_dir, std::string_view route_id) {
  Entry entry = TRY(find_management_profile(config_dir, route_id));
  if (!entry.pair) return ssh_profile_changed();
  // Copied before the next line moves the entry, pair included.
  profile::Pair gateway = *entry.pair;
  return SshRoute{std::move(entry), std::move(gateway)};
}

std::string ssh_target_destination(const profile::SshTarget& target) {
  const bool is_ipv6 = target.host.contains(':');
  return fmt::format("{}@{}{}{}:{}", target.login, is_ipv6 ? "[" : "", target.host,
                     is_ipv6 ? "]" : "", target.port);
}

std::string format_ssh_destination(const Address& route) {
  return fmt::format("{} · {}:{}", ssh_target_destination(route.target), route.instance,
                     route.port);
}

std::optional<base::Sha256> route_identity_digest(const SshRoute& route) {
  json::Array parts{json::to_value(route.entry.route), json::to_value(route.gateway)};
  auto text = headless::text_with_paths(std::move(parts));
  if (!text) return std::nullopt;
  return base::sha256(*text);
}

Result<Key> resolve_route_profile(const std::string& config_dir, const SshRoute& route) {
  Entry saved = TRY(find_management_profile(config_dir, route.entry.route.id));
  // Stricter than profile_still_matches: a gateway whose pairing isn't saved yet gets no key.
  if (saved.route != route.entry.route || saved.pair != route.gateway) return ssh_profile_changed();
  Key key = TRY(read_profile_key_file(config_dir, saved.route, route.gateway));
  if (key.route != saved.route || key.previous) settle_key(config_dir, route, key);
  return key;
}

Result<FolderWatcher> start_owner_watch(const std::string& config_dir, const SshRoute& route,
                                        std::shared_ptr<AccessGuard> guard) {
  // Registered before the first check. If the profile is forgotten in between, either the
  // revocation reaches the guard or the check fails.
  register_access_guard(guard, access_key(headless::FarSsh{route.entry.route.id}));
  // Copies the folder and the route, as the watcher outlives this call and its references.
  auto still_matches = [=] { return profile_still_matches(config_dir, route); };
  if (!still_matches()) return ssh_profile_changed();
  auto watcher = watch_profile_guard("corvel-owner-watch", config_dir, std::move(guard),
                                     std::move(still_matches));
  if (!watcher) return ssh_profile_changed();
  return watcher;
}

}  // namespace corvel
