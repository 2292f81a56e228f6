// What the layer keeps of each window.
#pragma once
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/channel.h"
#include "platform/desktop/window.h"

namespace platform {

struct DropTarget;

/// Owned by the table; the window thread changes it, others only look at
/// `procedure` and `invalid`.
struct WindowRecord {
  HWND handle = nullptr;
  WNDPROC procedure = nullptr;
  std::atomic<LONG_PTR> user_data = 0;
  DWORD style = 0;
  DWORD extended_style = 0;
  /// The X server's number; 0 for a message-only window.
  unsigned long native = 0;

  std::atomic<bool> invalid = false;
  /// The screen has lost what was drawn.
  bool exposed = false;
  /// The desktop puts a frame around it.
  bool has_system_frame = true;
  bool frame_is_known = false;

  // Place and state, as last asked for or told by the window manager.
  RECT rect{0, 0, 1, 1};
  RECT normal{0, 0, 1, 1};
  /// `normal` before it changed just now, which may have been the first half of maximising.
  RECT normal_before{0, 0, 1, 1};
  base::Instant normal_changed_at{};
  /// The scale changed while it was maximised: the window manager only knows the old size.
  bool normal_rescaled = false;
  bool visible = false;
  bool iconic = false;
  bool zoomed = false;
  bool covers_monitor = false;
  bool placed = false;  // it had its first WM_SIZE
  /// Until then, the window manager's properties may still tell the state before our request.
  base::Instant state_asked_until{};
  bool parent_is_root = true;

  // What the window was told.
  struct Told {
    POINT origin{};
    POINT size{};
    WPARAM kind = 0;
    friend bool operator==(const Told&, const Told&) = default;
  };
  std::optional<Told> told;
  bool notice_waits = false;

  /// The pointer's shape over it, as the X server knows it.
  unsigned long cursor = 0;
  DropTarget* drop_target = nullptr;
};

using WindowRef = std::shared_ptr<WindowRecord>;

/// Null for a window that is gone; GetLastError() then says so.
WindowRef find_window(HWND window);
WindowRef find_native(unsigned long native);
std::vector<WindowRef> all_windows();

LRESULT call_window(const WindowRecord& window, UINT message, WPARAM wparam, LPARAM lparam);
/// The window is told when its turn comes, if it still exists.
void tell_later(const WindowRecord& window, UINT message, WPARAM wparam, LPARAM lparam);

}  // namespace platform
