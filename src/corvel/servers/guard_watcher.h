// Access lasts as long as the profile that it was given for is saved.
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "corvel/profile/folder_watcher.h"
#include "corvel/servers/access_guard.h"

namespace corvel {

/// Revokes the guard as soon as `still_matches` gives false. It is asked at once and
/// after every change in the folder, on a thread of that name. The guard is also
/// revoked when the folder can't be watched any more, but not when the watcher is
/// let go. An error means that nobody watches: give no access then.
base::Result<FolderWatcher> watch_profile_guard(std::string thread_name, const std::string& folder,
                                                std::shared_ptr<AccessGuard> guard,
                                                std::function<bool()> still_matches);

/// What that thread does until `stop` is set.
void guard_profile(const std::string& folder, const SharedHandle& stop, AccessGuard& guard,
                   const std::function<bool()>& still_matches);

}  // namespace corvel
