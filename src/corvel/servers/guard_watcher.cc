/*
 * Ties an access guard to a saved profile. The watcher's thread runs guard_profile, which stays in
 * watch_folder as long as the profile matches, and revokes the guard when the watch ends for
 * another reason than a stop.
 */
#include "corvel/servers/guard_watcher.h"

namespace corvel {

base::Result<FolderWatcher> watch_profile_guard(std::string thread_name, const std::string& folder,
                                                std::shared_ptr<AccessGuard> guard,
                                                std::function<bool()> still_matches) {
  // The closure owns the guard and the check, since the thread goes on after this function has
  // returned.
  auto body = [guard = std::move(guard), still_matches = std::move(still_matches)](
                  const std::string& path, const SharedHandle& stop) {
    guard_profile(path, stop, *guard, still_matches);
  };
  return FolderWatcher::start(std::move(thread_name), folder, std::move(body));
}

void guard_profile(const std::string& folder, const SharedHandle& stop, AccessGuard& guard,
                   const std::function<bool()>& still_matches) {
  // A guard that was revoked elsewhere ends the watch, too, without another look at the profile.
  auto look = [&] { return !guard.is_revoked() && still_matches(); };
  WatchEnd end = watch_folder(folder, stop, look);
  // Whatever ends the watch ends the access, except its owner: who else would?
  if (end != WatchEnd::Stopped && !guard.is_revoked()) guard.revoke();
}

}  // namespace corvel
