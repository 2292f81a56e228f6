/*
 * Lets clients find out through two lock files whether others run. Each running client keeps a
 * shared lock on the windows lock file; whoever can lock that file exclusively knows that nobody
 * runs. The start lock is held around this test, so that two starters can't disturb or overlook
 * each other. A client that can't get the start lock still joins, but without automatic entry.
 */
#include "corvel/profile/profile_state.h"

#include <fmt/format.h>

#include "corvel/profile/profile_file.h"
#include "corvel/profile/warn.h"
#include "platform/os/path.h"

namespace corvel {

using base::Result;
using platform::disk;
using platform::File;
using platform::join_path;
using platform::Lock;

namespace {

/// Held by a client only while it looks whether others run.
std::string start_lock_path(std::string_view config_dir) {
  return join_path(config_dir, "corvel-start.lock");
}

// Opens the file without locking it. Its folder must exist already: `join_clients` makes it
// directly, `hold_off_clients` through `open_lock_file`.
Result<File> open_windows_lock(std::string_view config_dir) {
  return open_profile_file(join_path(config_dir, "corvel-windows.lock"), IfMissing::Create);
}

/// Whether no client holds the lock. It is free again afterwards.
Result<bool> nobody_runs(const File& windows_lock) {
  // An exclusive lock is refused while anyone has a shared one. Call this under the start lock, or
  // a client that starts at this moment may be refused its shared lock.
  if (!TRY(disk().lock(windows_lock, Lock::Exclusive))) return false;
  return disk().lock(windows_lock, Lock::Released);
}

Result<std::shared_ptr<ProfileState>> join_clients(const std::string& config_dir,
                                                   const platform::Clock& clock) {
  if (!platform::is_absolute(config_dir)) return std::unexpected(unsafe_file());
  TRY(create_profile_folder(config_dir));
  // Kept until the function returns, past the shared lock below. Of two clients starting together,
  // the second thus tests only after the first has its shared lock, and just the first gets
  // `auto_entry`.
  Result<File> start_lock = open_lock_file(start_lock_path(config_dir), clock);
  File windows_lock = TRY(open_windows_lock(config_dir));
  bool auto_entry = false;
  if (start_lock) {
    auto_entry = TRY(nobody_runs(windows_lock));
  } else {
    warn(fmt::format("автоматический вход недоступен: {}", start_lock.error().text));
  }
  if (!TRY(disk().lock(windows_lock, Lock::Shared)))
    return std::unexpected(base::system_error(EWOULDBLOCK));
  return std::make_shared<ProfileState>(config_dir, std::move(windows_lock), auto_entry);
}

}  // namespace

std::string geometry_path(std::string_view config_dir) {
  return join_path(config_dir, "window-geometry-v1.json");
}

std::string last_active_path(std::string_view config_dir) {
  return join_path(config_dir, "far-v1/last-active-v1.json");
}

std::shared_ptr<ProfileState> take_start_locks(const std::string& config_dir,
                                               const platform::Clock& clock) {
  Result<std::shared_ptr<ProfileState>> state = join_clients(config_dir, clock);
  if (state) return std::move(*state);
  warn(state_error(state.error()).text);
  return nullptr;
}

Result<std::optional<File>> hold_off_clients(const std::string& config_dir,
                                             const platform::Clock& clock) {
  Result<File> start_lock = open_lock_file(start_lock_path(config_dir), clock);
  if (!start_lock) return std::unexpected(state_error(start_lock.error()));
  Result<File> windows_lock = open_windows_lock(config_dir);
  if (!windows_lock) return std::unexpected(state_error(windows_lock.error()));
  if (!TRY(nobody_runs(*windows_lock))) return std::nullopt;
  // Only the start lock goes to the caller. The windows lock file is closed here, already
  // unlocked.
  return std::move(*start_lock);
}

}  // namespace corvel
