// Threads that notice when files of a folder are changed by somebody else: another
// running client, a script, the user's editor. The folder may be missing or go
// away; its nearest existing ancestor is then watched until it is there again.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "base/result.h"
#include "platform/os/events.h"

namespace corvel {

/// A handle that is closed with its last owner.
using SharedHandle = std::shared_ptr<platform::Waitable>;

/// A manual-reset event, not signalled yet.
base::Result<SharedHandle> new_shared_event();

/// Signalled handles tell of the next change of the folder, or of its coming. Empty
/// when nothing can be watched: look again after a second.
std::vector<SharedHandle> watch_config_dir(const std::string& folder);

enum class WatchEnd {
  Stopped,   // by the stop event
  Finished,  // `look` needs no more
  Failed,    // the system can't wait any more
};

/// Calls `look` at once and after every change in the folder, until it gives false.
WatchEnd watch_folder(const std::string& folder, const SharedHandle& stop,
                      const std::function<bool()>& look);

/// A thread that watches a folder. It is told to stop when the object goes, and not
/// waited for.
class FolderWatcher {
 public:
  /// What the thread does: a call of `watch_folder`, and perhaps something at its end.
  using Body = std::function<void(const std::string& folder, const SharedHandle& stop)>;
  static base::Result<FolderWatcher> start(std::string thread_name, const std::string& folder,
                                           Body body);
  FolderWatcher() = default;
  FolderWatcher(FolderWatcher&&) noexcept = default;
  FolderWatcher& operator=(FolderWatcher&& other) noexcept {
    std::swap(stop_, other.stop_);
    return *this;
  }
  ~FolderWatcher();

 private:
  explicit FolderWatcher(SharedHandle stop) : stop_(std::move(stop)) {}

  SharedHandle stop_;
};

/// For a window that reads a file again whenever something in its folder changed.
struct FolderChanges {
  FolderWatcher watcher;
  /// One message at once, then one after each change.
  base::Receiver<std::monostate> changes;
};
base::Result<FolderChanges> watch_folder_and_notify(std::string thread_name,
                                                    const std::string& folder);

}  // namespace corvel
