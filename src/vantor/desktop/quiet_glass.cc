/*
 * Keeps the system's blurred backdrop behind a window while a list of conditions holds, and takes
 * it away when one fails. `start` begins to watch the session; from then on `evaluate` reads the
 * conditions afresh and records the outcome in `status_`. Changes come by a detour:
 * `request_refresh` posts one message for many requests, and its handler asks `begin_refresh`
 * whether the refresh is still wanted before it evaluates. `stop` undoes this and clears the
 * flags, so that a later `start` begins from nothing.
 */
#include "vantor/desktop/quiet_glass.h"

#include <utility>

#include "platform/desktop/composition.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/session.h"
#include "platform/desktop/settings.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_call.h"

namespace vantor {

using namespace platform;

namespace {

/// Older systems have no backdrops.
bool system_has_backdrops() {
  OSVERSIONINFOW version;
  return RtlGetVersion(&version) == 0 && version.dwBuildNumber >= 22621;
}

HRESULT set_backdrop_type(HWND window, DWORD type) {
  return DwmSetWindowAttribute(window, DWMWA_SYSTEMBACKDROP_TYPE, &type, sizeof type);
}

// A failed query leaves 0, which is not the DWMSBT_TRANSIENTWINDOW that callers compare with.
DWORD backdrop_type(HWND window) {
  DWORD type = 0;
  DwmGetWindowAttribute(window, DWMWA_SYSTEMBACKDROP_TYPE, &type, sizeof type);
  return type;
}

}  // namespace

bool set_system_backdrop(HWND window, DWORD type, bool extend) {
  if (!system_has_backdrops() || set_backdrop_type(window, type) != S_OK) return false;
  int margin = extend ? -1 : 0;
  MARGINS margins{margin, margin, margin, margin};
  if (DwmExtendFrameIntoClientArea(window, &margins) == S_OK) return true;
  // Half a success is undone: the backdrop type must not stay behind without the extended frame.
  if (extend) set_backdrop_type(window, DWMSBT_NONE);
  return false;
}

void QuietGlass::start() {
  if (std::exchange(active_, true)) return;
  watching_ = user_session().watch(window_);
}

void QuietGlass::stop() {
  if (!std::exchange(active_, false)) return;
  if (std::exchange(watching_, false)) user_session().unwatch(window_);
  // Comes before `status_` is cleared, which alone remembers that there is a backdrop to remove.
  if (status_.glass_on) take_off();
  status_ = {};
  refresh_posted_ = refresh_on_paint_ = changed_ = suspended = session_away = false;
}

bool QuietGlass::is_allowed(const WindowState& window, bool effects) const {
  BOOL composed = false;
  return effects && !window.high_contrast && !suspended && !session_away && watching_ &&
         system_has_backdrops() && window.renderer_can_show_glass &&
         DwmIsCompositionEnabled(&composed) == S_OK && composed &&
         GetForegroundWindow() == window_ && IsWindowVisible(window_) && !IsIconic(window_) &&
         !GetSystemMetrics(SM_REMOTESESSION) && !GetSystemMetrics(SM_REMOTECONTROL) &&
         user_session().is_local_and_unlocked() && !user_session().saves_battery();
}

/// Only what reads back counts: a compositor may accept a backdrop and show none.
bool QuietGlass::put_on() {
  if (set_system_backdrop(window_, DWMSBT_TRANSIENTWINDOW, true) &&
      backdrop_type(window_) == DWMSBT_TRANSIENTWINDOW) {
    return true;
  }
  take_off();
  return false;
}

void QuietGlass::take_off() {
  set_system_backdrop(window_, DWMSBT_NONE, false);
}

bool QuietGlass::evaluate(const WindowState& window) {
  if (!active_) return false;
  bool retry = std::exchange(changed_, false);
  // A watch that failed in `start` gets another try once a change is reported.
  if (retry && !watching_) watching_ = user_session().watch(window_);
  base::Result<bool> effects = ui_settings().transparency_effects();

  GlassStatus before = status_;
  bool allowed = effects && is_allowed(window, *effects);
  if (allowed) {
    // A backdrop that still reads back is left alone, unless a change was reported: then it is set
    // anew.
    bool still_on = status_.glass_on && !retry && backdrop_type(window_) == DWMSBT_TRANSIENTWINDOW;
    status_.glass_on = still_on || put_on();
  } else if (std::exchange(status_.glass_on, false)) {
    take_off();
  }
  status_.high_contrast = window.high_contrast;
  status_.transparency_reduced = !effects.value_or(false);
  status_.settings_read = effects.has_value();
  return status_ != before;
}

void QuietGlass::request_refresh(bool changed) {
  if (!active_) return;
  changed_ |= changed;
  if (std::exchange(refresh_posted_, true)) return;
  if (log_failure(PostMessageW(window_, refresh_glass_message, 0, 0))) return;
  // `refresh_posted_` stays set although nothing was posted, so that `begin_refresh` lets the
  // paint do the refresh.
  refresh_on_paint_ = true;
  InvalidateRect(window_, nullptr, false);
}

bool QuietGlass::begin_refresh() {
  // False after a `stop` too, which clears the flag while the message may still be in the queue.
  return std::exchange(refresh_posted_, false) && active_;
}

}  // namespace vantor
