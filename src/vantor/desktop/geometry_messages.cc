// A window's life, its place, and its frames.
#include <algorithm>

#include "base/log.h"
#include "platform/desktop/monitors.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/window.h"
#include "vantor/desktop/displays.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_inner.h"
#include "vantor/platform/frame_pacing.h"
#include "vantor/render/perf_stats.h"

namespace vantor {

using namespace platform;

namespace {

/// Keeps frames coming while the system moves the window or shows a menu.
constexpr std::uintptr_t modal_timer = 1;
constexpr UINT modal_frame_ms = 10;

}  // namespace

// ---- Life ----

Answer WindowInner::created(const WindowMessage&) {
  if (caption) {
    caption->on_carry_out = [weak = weak_from_this()](CaptionHit button) {
      if (auto self = weak.lock()) self->carry_out(button);
    };
  }
  if (!caption && !has_custom_frame) return std::nullopt;
  recalculate_frame();
  return handled;
}

Answer WindowInner::destroyed(const WindowMessage&) {
  glass.stop();
  reset_caption();
  if (caption) caption->on_carry_out = nullptr;
  // Once: the framework lets go of the window in the call.
  auto last = std::exchange(callbacks, std::make_shared<WindowCallbacks>());
  if (last->on_close) last->on_close();
  renderer.reset();
  log_failure(PostMessageW(platform->message_window, window_closed_message, platform->validation,
                           reinterpret_cast<LPARAM>(hwnd)));
  return handled;
}

Answer WindowInner::close_requested(const WindowMessage&) {
  std::shared_ptr<WindowCallbacks> now = callbacks;
  bool may_close = !now->on_should_close || now->on_should_close();
  return may_close ? std::nullopt : Answer(handled);
}

// ---- Frames ----

void WindowInner::draw_frame(bool forced) {
  if (glass.take_refresh_on_paint()) refresh_glass({});
  if (!forced && renderer && !renderer->is_ready_for_frame()) {
    with_perf_stats([](PerfStats& stats) { ++stats.skipped_paints; });
    frame_pacing.activity = true;  // the next refresh tries again
    return;
  }
  std::shared_ptr<WindowCallbacks> now = callbacks;
  if (minimized_ || !now->on_request_frame) return;
  now->on_request_frame(
      {.must_present = std::exchange(content_lost_, false), .force_draw = forced});
}

Answer WindowInner::paint(const WindowMessage& message) {
  if (message.id == WM_PAINT && message.wparam) content_lost_ = true;
  // First, so that what the frame itself invalidates is painted next.
  log_failure(ValidateRect(hwnd, nullptr));
  draw_frame(false);
  return handled;
}

Answer WindowInner::paint_forced(const WindowMessage&) {
  log_failure(ValidateRect(hwnd, nullptr));
  draw_frame(true);
  return handled;
}

Answer WindowInner::timer(const WindowMessage& message) {
  if (message.wparam != modal_timer) return std::nullopt;
  platform->dispatcher->run_waiting_work();
  return paint(message);
}

Answer WindowInner::modal_loop_began(const WindowMessage&) {
  log_failure(SetTimer(hwnd, modal_timer, modal_frame_ms, nullptr) != 0);
  return std::nullopt;
}

Answer WindowInner::modal_loop_ended(const WindowMessage&) {
  log_failure(KillTimer(hwnd, modal_timer));
  return std::nullopt;
}

Answer WindowInner::shown(const WindowMessage& message) {
  glass.request_refresh(false);
  if (message.wparam) draw_frame(false);
  return std::nullopt;
}

// ---- Place ----

Answer WindowInner::moved(const WindowMessage& message) {
  bounds.origin = logical({GET_X_LPARAM(message.lparam), GET_Y_LPARAM(message.lparam)});
  if (!display || !display->bounds.contains(bounds.center())) {
    std::optional<PlatformDisplay> now = display_of(MonitorFromWindow(hwnd, MONITOR_DEFAULTTONULL));
    if (now) display = now;
  }
  call_later([](WindowInner& self) {
    if (auto now = self.callbacks; now->on_moved) now->on_moved();
  });
  return handled;
}

Answer WindowInner::sized(const WindowMessage& message) {
  if (message.wparam == SIZE_MINIMIZED) {
    minimized_ = true;
    glass.request_refresh(false);
    return handled;
  }
  bool restored = std::exchange(minimized_, false);
  auto size = static_cast<WPARAM>(message.lparam);
  resize(std::max<int32_t>(LOWORD(size), 1), std::max<int32_t>(HIWORD(size), 1), true);
  if (restored) glass.request_refresh(true);
  return handled;
}

void WindowInner::resize(int32_t width, int32_t height, bool renderer_too) {
  reset_caption();
  Point size = logical({width, height});
  bounds.size = {size.x, size.y};
  if (renderer_too && renderer) {
    base::Result<> resized =
        renderer->resize(static_cast<uint32_t>(width), static_cast<uint32_t>(height));
    log_error_with_module(resized);
    if (!resized) glass.request_refresh(true);
  }
  if (auto now = callbacks; now->on_resize) now->on_resize(bounds.size, scale_factor);
}

Answer WindowInner::dpi_changed(const WindowMessage& message) {
  glass.request_refresh(true);
  scale_factor = static_cast<float>(LOWORD(message.wparam)) / 96;
  clicks_.limits = DoubleClick::current();
  display = display_of(MonitorFromWindow(hwnd, MONITOR_DEFAULTTONEAREST));
  const RECT& place = *reinterpret_cast<const RECT*>(message.lparam);
  if (IsZoomed(hwnd) || fullscreen) {
    // It keeps its place in pixels, and no other message follows.
    RECT now;
    if (log_failure(GetWindowRect(hwnd, &now))) resize(width_of(now), height_of(now), false);
    return handled;
  }
  log_failure(SetWindowPos(hwnd, nullptr, place.left, place.top, width_of(place), height_of(place),
                           SWP_NOACTIVATE | SWP_NOZORDER),
              "unable to set window position after dpi has changed");
  resize(width_of(place), height_of(place), true);
  return handled;
}

Answer WindowInner::min_max_info(const WindowMessage& message) {
  if (!min_size_) return std::nullopt;
  RECT smallest = device_rect({{}, *min_size_});
  reinterpret_cast<MINMAXINFO*>(message.lparam)->ptMinTrackSize = {width_of(smallest),
                                                                   height_of(smallest)};
  return handled;
}

Answer WindowInner::displays_changed(const WindowMessage&) {
  glass.request_refresh(true);
  if (display && is_connected(*display)) return std::nullopt;
  call_later([](WindowInner& self) {
    if (self.display && is_connected(*self.display)) return;
    // What can be seen of the window may have gone with its monitor.
    HMONITOR monitor = MonitorFromWindow(self.hwnd, MONITOR_DEFAULTTONULL);
    if (!monitor) {
      monitor = MonitorFromWindow(self.hwnd, MONITOR_DEFAULTTOPRIMARY);
      if (std::optional<PlatformDisplay> home = display_of(monitor)) {
        RECT place = self.device_rect(centered_window_bounds({}, self.bounds.size, {}, home));
        log_failure(SetWindowPos(self.hwnd, nullptr, place.left, place.top, width_of(place),
                                 height_of(place), SWP_NOACTIVATE | SWP_NOZORDER));
      }
    }
    self.display = display_of(monitor);
    if (!self.display) {
      base::log(base::LogLevel::Error, "vantor::platform::windows::events", "No monitor detected!");
    }
  });
  return handled;
}

// ---- The keyboard's window ----

/// The window has lost the keyboard only to its own menu, move or drag.
bool WindowInner::is_busy_with_user() const {
  GUITHREADINFO info;
  return GetGUIThreadInfo(0, &info) &&
         (info.hwndCapture == hwnd || info.hwndMenuOwner == hwnd || info.hwndMoveSize == hwnd);
}

Answer WindowInner::activated(const WindowMessage& message) {
  glass.request_refresh(false);
  bool active = LOWORD(message.wparam) != WA_INACTIVE;
  if (!active) has_pressed_key_ = false;
  if (caption && !active && is_busy_with_user()) {
    caption->deactivation_held = true;
    return std::nullopt;
  }
  if (caption) caption->deactivation_held = false;
  call_later([active](WindowInner& self) {
    if (auto now = self.callbacks; now->on_active_status_change)
      now->on_active_status_change(active);
  });
  return std::nullopt;
}

void WindowInner::check_held_deactivation() {
  if (!caption || !caption->deactivation_held) return;
  call_later([](WindowInner& self) {
    if (self.is_busy_with_user() || !std::exchange(self.caption->deactivation_held, false)) return;
    if (auto now = self.callbacks; now->on_active_status_change)
      now->on_active_status_change(false);
  });
}

}  // namespace vantor
