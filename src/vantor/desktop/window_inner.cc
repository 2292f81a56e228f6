/*
 * Builds a window's state around its system handle and carries out what the framework asks of it:
 * showing, full screen, conversion between device and logical pixels, look and background. Calls
 * to the framework are made at once on a held copy of the callbacks, or queued on the foreground
 * to run later. Because system calls can send messages back into the window before they return,
 * the full-screen and first-show state is updated ahead of them.
 */
#include "vantor/desktop/window_inner.h"

#include <algorithm>
#include <cmath>

#include "platform/desktop/composition.h"
#include "platform/desktop/monitors.h"
#include "platform/desktop/window.h"
#include "vantor/desktop/displays.h"
#include "vantor/desktop/system_call.h"

namespace vantor {

using namespace platform;

namespace {

/// Numbers beyond the range become its end, and what is no number 0.
int32_t rounded(float value) {
  // Halves go away from zero: 2.5 gives 3. Float can't hold 2147483647 exactly, so the limits are
  // applied in double; casting a value beyond them would be undefined.
  double whole = std::round(double{value});
  if (std::isnan(whole)) return 0;
  return static_cast<int32_t>(std::clamp(whole, -2147483648.0, 2147483647.0));
}

}  // namespace

// 96 DPI counts as scale 1, so a window at 144 DPI starts with 1.5.
WindowInner::WindowInner(std::shared_ptr<PlatformParts> parts, HWND hwnd, WindowId id,
                         const WindowOptions& options)
    : platform(std::move(parts)),
      hwnd(hwnd),
      id(id),
      caption(options.caption_state),
      glass(hwnd),
      scale_factor(static_cast<float>(GetDpiForWindow(hwnd)) / 96),
      has_custom_frame(!options.titlebar || options.titlebar->appears_transparent),
      min_size_(options.min_size) {
  clicks_.limits = DoubleClick::current();
  wheel_.update();
}

// ---- Calls into the framework ----

void WindowInner::call_later(std::function<void(WindowInner&)> call) {
  // The weak pointer lets the window end while the call is queued; the call is then dropped.
  platform->foreground
      .spawn([weak = weak_from_this(), call = std::move(call)] {
        if (auto self = weak.lock()) call(*self);
      })
      .detach();
}

bool WindowInner::send_input(const InputEvent& event) {
  // This copy keeps the callbacks alive if the handler replaces `callbacks` while it runs.
  std::shared_ptr<WindowCallbacks> now = callbacks;
  if (!now->on_input) return false;
  DispatchOutcome outcome = now->on_input(event);
  return !outcome.propagate || outcome.default_prevented;
}

void WindowInner::set_input_handler(std::unique_ptr<TextInputHandler> handler) {
  ++input_handler_changes_;
  input_handler_ = std::move(handler);
}

std::unique_ptr<TextInputHandler> WindowInner::take_input_handler() {
  ++input_handler_changes_;
  return std::move(input_handler_);
}

bool WindowInner::with_input_handler(const std::function<void(TextInputHandler&)>& use) {
  std::unique_ptr<TextInputHandler> handler = std::move(input_handler_);
  if (!handler) return false;
  // The count tells a replaced or taken handler from an untouched one, even if null was set. If it
  // goes from 4 to 5 during `use`, the old handler is destroyed on return instead of overwriting
  // the newer choice.
  uint64_t changes = input_handler_changes_;
  use(*handler);
  if (input_handler_changes_ == changes) input_handler_ = std::move(handler);
  return true;
}

// ---- Between device pixels and logical ones ----

RECT WindowInner::device_rect(const Bounds& logical) const {
  // The size is rounded apart from the origin, so it doesn't vary with position. At scale 1.5, x 1
  // and width 1 give 2 to 4, where rounding the right edge itself would give 3.
  LONG x = rounded(logical.origin.x * scale_factor), y = rounded(logical.origin.y * scale_factor);
  return {x, y, x + rounded(logical.size.width * scale_factor),
          y + rounded(logical.size.height * scale_factor)};
}

Bounds WindowInner::logical_bounds(const RECT& device) const {
  Point size = logical({width_of(device), height_of(device)});
  return {logical({device.left, device.top}), {size.x, size.y}};
}

Point WindowInner::logical(POINT device) const {
  return {static_cast<float>(device.x) / scale_factor, static_cast<float>(device.y) / scale_factor};
}

WindowBounds WindowInner::placed_bounds() const {
  WINDOWPLACEMENT placement;
  log_failure(GetWindowPlacement(hwnd, &placement));
  // The normal position is the restored one even while the window is maximised. A minimised window
  // counts as windowed here.
  return {placement.showCmd == SW_SHOWMAXIMIZED ? WindowBounds::Kind::Maximized
                                                : WindowBounds::Kind::Windowed,
          logical_bounds(placement.rcNormalPosition)};
}

// ---- Showing ----

void WindowInner::show() {
  // Taking the value out first makes the stored placement apply once; later calls just restore and
  // activate.
  FirstShow first = std::exchange(first_show, FirstShow::Nothing);
  if (first != FirstShow::Nothing) {
    bool placed =
        log_failure(SetWindowPlacement(hwnd, &first_placement), "failed to set window placement");
    if (first == FirstShow::Maximized) log_failure(ShowWindowAsync(hwnd, SW_SHOWMAXIMIZED));
    if (first == FirstShow::Fullscreen && placed) toggle_fullscreen();
  }
  if (IsIconic(hwnd)) log_failure(ShowWindowAsync(hwnd, SW_RESTORE));
  log_failure(SetActiveWindow(hwnd));
  log_failure(SetFocus(hwnd));
}

void WindowInner::toggle_fullscreen() {
  LONG_PTR style;
  RECT rect;
  if (!fullscreen) {
    WindowBounds before = placed_bounds();
    style = GetWindowLongPtrW(hwnd, GWL_STYLE);
    // Failure here leaves both the style and `fullscreen` as they were.
    if (!log_failure(GetWindowRect(hwnd, &rect), "failed to get window rect")) return;
    fullscreen = Fullscreen{style, rect, before};
    style &= ~LONG_PTR{WS_OVERLAPPEDWINDOW};
    if (std::optional<PlatformDisplay> now =
            display_of(MonitorFromWindow(hwnd, MONITOR_DEFAULTTONEAREST))) {
      // Without a display the rectangle stays the window's own, and just the frame goes.
      const DeviceBounds& area = now->physical_bounds;
      rect = {area.origin.x, area.origin.y, area.right(), area.bottom()};
    }
  } else {
    style = fullscreen->style;
    rect = fullscreen->rect;
    fullscreen.reset();
  }
  SetWindowLongPtrW(hwnd, GWL_STYLE, style);
  // The system keeps using the old frame after a style change until SWP_FRAMECHANGED makes it
  // calculate anew.
  log_failure(SetWindowPos(hwnd, nullptr, rect.left, rect.top, width_of(rect), height_of(rect),
                           SWP_FRAMECHANGED | SWP_NOACTIVATE | SWP_NOZORDER));
}

// ---- Appearance ----

bool WindowInner::set_appearance(std::optional<WindowAppearance> preference) {
  if (preference == preferred_look) return false;
  WindowAppearance before = appearance();
  preferred_look = preference;
  // Going from no preference to Light on a light system changes the preference but not the look,
  // so nobody is notified.
  if (appearance() == before) return true;
  set_dark_mode(hwnd, appearance());
  appearance_notice_waits_ = true;
  if (glass.is_active()) {
    glass.request_refresh(true);
  } else {
    call_later([](WindowInner& self) {
      // Several changes before this runs lead to one notice, since the first call clears the flag.
      if (!std::exchange(self.appearance_notice_waits_, false)) return;
      if (auto now = self.callbacks; now->on_appearance_changed) now->on_appearance_changed();
    });
  }
  return true;
}

void WindowInner::set_background(WindowBackground background) {
  if (background == WindowBackground::QuietGlass) {
    if (glass.is_active()) return;
    glass.start();
    evaluate_glass();
    return;
  }
  glass.stop();
  // The renderer is null once the system's window is gone.
  if (renderer) renderer->set_opaque_backing(false);
  bool is_plain =
      background == WindowBackground::Opaque || background == WindowBackground::Transparent;
  set_system_backdrop(hwnd, is_plain ? DWMSBT_NONE : DWMSBT_TRANSIENTWINDOW, !is_plain);
}

}  // namespace vantor
