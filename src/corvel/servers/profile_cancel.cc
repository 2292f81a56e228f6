/*
 * Gives work on a server a stop token that fires when the saved route or pairing changes or when
 * the caller stops. ProfileLook compares the saved profile with the one the work began with. start
 * looks once, then hands the same ProfileLook to a folder watcher, whose thread requests the stop.
 * is_cancelled looks again by itself, so it needn't wait for that thread.
 */
#include "corvel/servers/profile_cancel.h"

#include <mutex>
#include <optional>

#include "corvel/profile/folder_watcher.h"
#include "platform/os/disk.h"

namespace corvel {

using base::Result;

namespace {

/// Reads the file of profiles only after it has changed: it is asked often.
class ProfileLook {
 public:
  ProfileLook(std::string config_dir, profile::Entry profile)
      : config_dir_(std::move(config_dir)), profile_(std::move(profile)) {}

  // Called from the watcher's thread and from is_cancelled, hence the lock. A file that can't be
  // examined counts as a change. The alias is not compared, so a mere renaming cancels nothing.
  bool is_unchanged() {
    std::lock_guard held(lock_);
    auto info = platform::disk().info(management_profiles_path(config_dir_));
    if (!info) return false;
    Seen now{info->identity, info->changed, info->size};
    // With the same identity, time and size the last answer holds and the file isn't read.
    if (seen_ == now) return was_unchanged_;
    seen_ = now;  // a change while it is read is seen the next time
    auto saved = find_management_profile(config_dir_, profile_.route.id);
    was_unchanged_ = saved && saved->route == profile_.route && saved->pair == profile_.pair;
    return was_unchanged_;
  }

 private:
  struct Seen {
    platform::FileIdentity identity;
    platform::FileInfo::Time changed;
    uint64_t size = 0;
    friend bool operator==(const Seen&, const Seen&) = default;
  };

  const std::string config_dir_;
  const profile::Entry profile_;
  std::mutex lock_;
  // Under the lock.
  std::optional<Seen> seen_;
  bool was_unchanged_ = false;
};

}  // namespace

struct ProfileCancel::Watch {
  Watch(std::shared_ptr<ProfileLook> look, std::stop_source stop, std::stop_token caller,
        FolderWatcher watcher)
      : look(std::move(look)),
        stop(std::move(stop)),
        pass_on(std::move(caller), [this] { this->stop.request_stop(); }),
        watcher(std::move(watcher)) {}

  std::shared_ptr<ProfileLook> look;
  std::stop_source stop;
  std::stop_callback<std::function<void()>> pass_on;
  FolderWatcher watcher;
};

Result<ProfileCancel> ProfileCancel::start(const std::string& config_dir, profile::Entry profile,
                                           std::stop_token caller) {
  auto look = std::make_shared<ProfileLook>(config_dir, std::move(profile));
  if (!look->is_unchanged()) return ssh_profile_changed();
  std::stop_source stop;
  // The thread may outlive the object by a moment.
  auto body = [look, stop](const std::string& folder, const SharedHandle& end) mutable {
    // Stopped is the ordinary end of the watch; whatever else ends it calls the work off.
    if (watch_folder(folder, end, [&] { return look->is_unchanged(); }) != WatchEnd::Stopped)
      stop.request_stop();
  };
  auto watcher = FolderWatcher::start("corvel-profile", config_dir, std::move(body));
  if (!watcher) return ssh_profile_changed();
  return ProfileCancel(std::make_unique<Watch>(std::move(look), std::move(stop), std::move(caller),
                                               *std::move(watcher)));
}

ProfileCancel::ProfileCancel(std::unique_ptr<Watch> watch) : watch_(std::move(watch)) {}
ProfileCancel::ProfileCancel(ProfileCancel&&) noexcept = default;
ProfileCancel::~ProfileCancel() = default;

std::stop_token ProfileCancel::token() const {
  return watch_->stop.get_token();
}

bool ProfileCancel::is_cancelled() const {
  return watch_->stop.stop_requested() || !watch_->look->is_unchanged();
}

}  // namespace corvel
