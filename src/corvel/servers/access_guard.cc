/*
 * Keeps a list of guards under their servers' keys and lets one call cut off the connections they
 * stand for. A worker registers its guard and attaches a connection to it; `revoke_access` finds
 * the guards by key and revokes them, and file requests ask the same list whether a guard vouches
 * for their connection. The list holds weak pointers and has a lock of its own, which is released
 * before a guard is called, so a hook may come back here.
 */
#include "corvel/servers/access_guard.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace corvel {

using headless::MuxConnection;

namespace {

struct Registered {
  std::string key;
  std::weak_ptr<AccessGuard> guard;
};

std::mutex registry_lock;
std::vector<Registered>& registry() {
  static std::vector<Registered> guards;
  return guards;
}

/// The living guards whose key passes, so that they are asked without the registry's lock.
std::vector<std::shared_ptr<AccessGuard>> guards_where(auto passes) {
  std::lock_guard held(registry_lock);
  std::vector<std::shared_ptr<AccessGuard>> found;
  for (const Registered& entry : registry()) {
    if (!passes(entry.key)) continue;
    if (auto guard = entry.guard.lock()) found.push_back(std::move(guard));
  }
  return found;
}

std::string guard_key(const headless::FarWss& far) {
  return far.server_id;
}
std::string guard_key(const headless::FarSsh& far) {
  return "ssh:" + far.route_id;
}
// Follows the parent, which must not be null, up to a server that isn't a place itself: with the
// SSH route "r" as parent the key is "ssh:r".
std::string guard_key(const headless::FleetPlace& place) {
  return access_key(*place.parent);
}
std::string guard_key(const headless::LocalMux& local) {
  return "local-attach:" + local.instance;
}
std::string guard_key(const headless::WslMux& wsl) {
  return fmt::format("wsl-attach:{}:{}", wsl.distro, wsl.instance);
}

}  // namespace

bool AccessGuard::attach_connection(const std::shared_ptr<MuxConnection>& connection,
                                    FileAccess files) {
  {
    std::lock_guard held(lock_);
    // Under the lock, or a revoke could pass between this look and the next lines.
    if (!revoked_) {
      connection_ = connection;
      files_ = files;
      return true;
    }
  }
  connection->shut_down();
  return false;
}

void AccessGuard::close_connection() {
  std::unique_lock held(lock_);
  auto connection = std::exchange(connection_, {}).lock();
  held.unlock();
  if (connection) connection->shut_down();
}

void AccessGuard::revoke() {
  std::unique_lock held(lock_);
  // Set before the connection is taken: whoever attaches later sees it and shuts down its own, and
  // what was attached earlier is found by `close_connection()`.
  revoked_ = true;
  auto hook = std::exchange(hook_, {});
  held.unlock();
  if (hook) hook();
  close_connection();
}

void AccessGuard::set_revoke_hook(std::function<void()> hook) {
  std::unique_lock held(lock_);
  if (!revoked_) {
    // The old hook ends up in the parameter and is destroyed after the unlock.
    hook_.swap(hook);
    return;
  }
  held.unlock();
  if (hook) hook();
}

bool AccessGuard::allows_files(const MuxConnection& connection) const {
  std::lock_guard held(lock_);
  // An expired pointer gives null here, so a new connection at an old address doesn't match.
  return !revoked_ && files_ == FileAccess::Allowed && connection_.lock().get() == &connection;
}

std::string access_key(const headless::SourceKind& source) {
  return std::visit([](const auto& kind) { return guard_key(kind); }, source);
}

void register_access_guard(const std::shared_ptr<AccessGuard>& guard, std::string key) {
  std::lock_guard held(registry_lock);
  // Dead entries are dropped here alone; look-ups just pass over them.
  std::erase_if(registry(), [](const Registered& entry) { return entry.guard.expired(); });
  registry().push_back({std::move(key), guard});
}

void revoke_access(std::string_view key) {
  for (const auto& guard : guards_where([&](const std::string& other) { return other == key; }))
    guard->revoke();
}

bool connection_has_access(const MuxConnection& connection) {
  if (connection.is_lost()) return false;
  return std::ranges::any_of(guards_where([](const std::string&) { return true; }),
                             [&](const auto& guard) { return guard->allows_files(connection); });
}

}  // namespace corvel
