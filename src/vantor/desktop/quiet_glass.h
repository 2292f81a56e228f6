// A window may be made of glass: the desktop shines through, blurred. It is so only
// while that disturbs nobody: with transparency wanted, enough battery, the window
// in front and somebody there to see it. Otherwise it is opaque.
#pragma once
#include <atomic>

#include "platform/desktop/types.h"
#include "vantor/platform/window.h"

namespace vantor {

/// Sets the system's backdrop, with `extend` behind the whole window. False where that failed.
bool set_system_backdrop(platform::HWND window, platform::DWORD type, bool extend);

class QuietGlass {
 public:
  explicit QuietGlass(platform::HWND window) : window_(window) {}
  ~QuietGlass() { stop(); }
  QuietGlass(const QuietGlass&) = delete;
  QuietGlass& operator=(const QuietGlass&) = delete;

  bool is_active() const { return active_; }
  const GlassStatus& status() const { return status_; }

  /// Watches the system from now on; `evaluate` follows.
  void start();
  void stop();

  /// What the window itself contributes.
  struct WindowState {
    bool high_contrast = false;
    /// Can the renderer let the desktop shine through?
    bool renderer_can_show_glass = false;
  };
  /// Looks at everything again and puts the backdrop on or takes it away. Whether the
  /// status changed.
  bool evaluate(const WindowState& window);

  /// Asks for a look at the system's state, once for many changes. `changed`: more
  /// than the window in front has changed.
  void request_refresh(bool changed);
  /// The requested refresh begins. False when it isn't wanted any more.
  bool begin_refresh();
  /// Whether a paint has to do the refresh, because its message couldn't be posted. Tells it once.
  bool take_refresh_on_paint() { return std::exchange(refresh_on_paint_, false); }

  /// The machine sleeps, or nobody sits in front of it.
  bool suspended = false;
  bool session_away = false;

 private:
  bool is_allowed(const WindowState& window, bool effects) const;
  bool put_on();
  void take_off();

  const platform::HWND window_;
  bool active_ = false;
  bool watching_ = false;
  bool refresh_posted_ = false;
  bool refresh_on_paint_ = false;
  bool changed_ = false;
  GlassStatus status_;
};

}  // namespace vantor
