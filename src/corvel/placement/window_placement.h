// Remembers where the main window is, for the next start: in `window-geometry-v1.json`, a quarter
// of a second after the user has moved it, and at once when the window is left or closed.
#pragma once
#include <memory>
#include <optional>

#include "corvel/profile/profile_state.h"
#include "corvel/settings/window_geometry.h"
#include "platform/desktop/types.h"
#include "vantor/platform/executor.h"
#include "vantor/window/window.h"

namespace corvel::placement {

/// Belongs to the window's root view. What isn't saved when it goes is saved then.
class WindowPlacement {
 public:
  WindowPlacement(std::shared_ptr<ProfileState> profile, std::optional<Snapshot> current)
      : profile_(std::move(profile)), last_seen_(std::move(current)) {}
  WindowPlacement(const WindowPlacement&) = delete;
  ~WindowPlacement() { save(); }

  /// Looks where the window is. True when the user has put it elsewhere.
  bool observe(const vantor::Window& window);
  void save();
  /// Calls `save` through this task, in place of the one before.
  void save_later(vantor::TaskHandle<void> task) { save_timer_ = std::move(task); }

 private:
  const std::shared_ptr<ProfileState> profile_;
  std::optional<Snapshot> last_seen_;
  std::optional<Snapshot> pending_;
  vantor::TaskHandle<void> save_timer_;
};

/// None for a window that the system's own calls don't know.
platform::HWND native_window(const vantor::Window& window);

}  // namespace corvel::placement
