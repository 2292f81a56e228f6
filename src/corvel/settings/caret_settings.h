// How the terminal's caret moves: `caret.json`, followed while the client runs.
#pragma once
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <variant>

#include "base/channel.h"
#include "corvel/profile/folder_watcher.h"
#include "headless/records/appearance.h"

namespace corvel {

using headless::Motion;

/// What the file says; `Smooth` when there is no file.
base::Result<Motion> parse_caret_settings(const std::string& config_dir);
/// Writes nothing when the file says so already, and never over one that can't be read.
base::Result<> write_caret_settings(const std::string& config_dir, Motion motion);

/// The choice in effect, one per client, on the thread that draws. A thread of its
/// own watches the file for changes by others:
///
///   auto changes = settings.take_changes();
///   ... for each message: if (settings.apply_change()) redraw every window;
class CaretSettings {
 public:
  /// Without a configuration folder the caret moves smoothly and nothing is saved.
  CaretSettings() = default;
  /// Reads the file and starts to watch it. What fails is told by the notice.
  static CaretSettings read_caret_settings(const std::optional<std::string>& config_dir);

  Motion motion() const { return motion_; }
  /// The last trouble with the file, for the settings page.
  const std::optional<std::string>& notice() const { return notice_; }

  /// The user's choice. It holds for this run even when it can't be saved.
  void choose_caret_motion(Motion motion);

  /// A message for each change by others, to be followed by apply_change(). Taken
  /// once; none when nothing is watched.
  base::Receiver<std::monostate> take_changes() { return std::move(changes_); }
  /// Whether the motion is another one now.
  bool apply_change();

 private:
  /// Shared with the watching thread. The lock is held across each look at the
  /// file and each write, so that an own write never passes for a change by others.
  struct WatchState {
    std::mutex lock;
    /// A message was sent and not handled yet.
    bool pending = false;
    /// What the file is known to hold.
    std::optional<Motion> last_seen;
  };

  base::Result<> start_watching(std::optional<Motion> last_seen);
  base::Result<> save();

  std::optional<std::string> dir_;
  std::optional<std::string> notice_;
  std::shared_ptr<WatchState> watch_;
  FolderWatcher watcher_;
  base::Receiver<std::monostate> changes_;
  Motion motion_ = Motion::Smooth;
};

}  // namespace corvel
