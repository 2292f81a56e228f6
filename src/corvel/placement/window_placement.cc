/*
 * Tells the user's moves of the window from the desktop's and passes them to the profile's writer.
 * `observe` keeps the newest move in `pending_`, and `save` takes it out, so a move is written
 * once even if `save` is called again.
 */
#include "corvel/placement/window_placement.h"

#include <utility>

#include "corvel/placement/capture.h"
#include "corvel/profile/warn.h"
#include "platform/desktop/placement.h"

namespace corvel::placement {

platform::HWND native_window(const vantor::Window& window) {
  vantor::NativeWindowHandle handle = window.window_handle();
  if (handle.kind != vantor::NativeWindowHandle::win32) return nullptr;
  return reinterpret_cast<platform::HWND>(handle.window);
}

bool WindowPlacement::observe(const vantor::Window& window) {
  platform::HWND native = native_window(window);
  std::optional<Snapshot> now = native ? capture(native, last_seen_) : std::nullopt;
  if (!now) return false;
  // Replaced even if the move isn't the user's, so that the next look doesn't take the desktop's
  // move for theirs.
  std::optional<Snapshot> before = std::exchange(last_seen_, now);
  // A window that moves while somebody works elsewhere was moved by the desktop.
  bool is_users = window.is_active() && platform::GetActiveWindow() == native;
  if (!before || before == now || !is_users) return false;
  // Only the first move since the last save claims the store, and it is queued ahead of that save.
  if (!pending_) profile_->writer.write([store = &profile_->geometry] { store->claim_or_warn(); });
  pending_ = now;
  return true;
}

void WindowPlacement::save() {
  std::optional<Snapshot> moved = std::exchange(pending_, std::nullopt);
  if (!moved) return;
  profile_->writer.write([store = &profile_->geometry, place = *std::move(moved)] {
    if (base::Result<> saved = store->save_checked(place); !saved) warn(saved.error().text);
  });
}

}  // namespace corvel::placement
