// What changes around a window: colours, settings, power, the graphics device.
#include <string_view>

#include "platform/desktop/session.h"
#include "platform/desktop/settings.h"
#include "vantor/desktop/displays.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_inner.h"

namespace vantor {

using namespace platform;

// ---- Glass and high contrast ----

/// Whether the colours are new to the title bar.
bool WindowInner::take_over_high_contrast() {
  if (!caption) return false;
  HighContrast now = high_contrast_colors();
  if (std::exchange(caption->high_contrast, now) == now) return false;
  reset_caption();
  return true;
}

// High contrast comes from the title bar's copy where there is one, so that glass and title bar go
// by the same state; `refresh_glass` renews that copy first. A changed status only sets
// `appearance_notice_waits_`, and `refresh_glass` gives the notice.
void WindowInner::evaluate_glass() {
  bool high_contrast = caption ? caption->high_contrast.on : high_contrast_colors().on;
  bool changed =
      glass.evaluate({.high_contrast = high_contrast,
                      .renderer_can_show_glass = renderer && renderer->can_show_glass()});
  // The renderer gets an opaque backing just while glass is active but not on. A window without
  // active glass goes without it.
  if (renderer) renderer->set_opaque_backing(glass.is_active() && !glass.status().glass_on);
  appearance_notice_waits_ |= changed;
}

Answer WindowInner::refresh_glass(const WindowMessage&) {
  if (!glass.begin_refresh()) return handled;
  if (take_over_high_contrast()) {
    appearance_notice_waits_ = true;
    recalculate_frame();
  }
  evaluate_glass();
  // Cleared before the callback runs, so that a change which the callback itself causes can set it
  // again.
  if (!std::exchange(appearance_notice_waits_, false)) return handled;
  if (auto now = callbacks; now->on_appearance_changed) now->on_appearance_changed();
  return handled;
}

Answer WindowInner::refresh_requested(const WindowMessage&) {
  glass.request_refresh(false);
  return handled;
}

Answer WindowInner::colors_changed(const WindowMessage&) {
  // With glass active, the posted refresh takes over the colours and gives the notice; otherwise
  // both happen here at once.
  if (glass.is_active()) {
    glass.request_refresh(false);
  } else if (take_over_high_contrast()) {
    recalculate_frame();
    if (auto now = callbacks; now->on_appearance_changed) now->on_appearance_changed();
  }
  return std::nullopt;
}

Answer WindowInner::composition_switched(const WindowMessage&) {
  glass.request_refresh(true);
  return std::nullopt;
}

Answer WindowInner::power_changed(const WindowMessage& message) {
  // `stop` has cleared the flags of an inactive glass. Setting one now would carry an old state
  // into the next `start`.
  if (!glass.is_active()) return std::nullopt;
  switch (message.wparam) {
    case PBT_APMSUSPEND: glass.suspended = true; break;
    case PBT_APMRESUMECRITICAL:
    case PBT_APMRESUMESUSPEND:
    case PBT_APMRESUMEAUTOMATIC: glass.suspended = false; break;
  }
  // `true` makes `evaluate` set the backdrop anew instead of keeping one that still reads back,
  // also after events that the switch leaves out.
  glass.request_refresh(true);
  return std::nullopt;
}

Answer WindowInner::session_changed(const WindowMessage& message) {
  if (!glass.is_active()) return std::nullopt;
  switch (message.wparam) {
    case WTS_CONSOLE_DISCONNECT:
    case WTS_REMOTE_CONNECT:
    case WTS_REMOTE_DISCONNECT:
    case WTS_SESSION_LOGOFF:
    case WTS_SESSION_LOCK: glass.session_away = true; break;
    case WTS_CONSOLE_CONNECT:
    case WTS_SESSION_LOGON:
    case WTS_SESSION_UNLOCK: glass.session_away = false; break;
  }
  glass.request_refresh(true);
  return std::nullopt;
}

// ---- Settings ----

Answer WindowInner::settings_changed(const WindowMessage& message) {
  // Comes first because the branches below return early, and new colours may arrive with any of
  // them.
  colors_changed(message);
  if (message.wparam) {
    clicks_.limits = DoubleClick::current();
    wheel_.update();
    if (message.wparam == SPI_SETWORKAREA && display) {
      base::Result<std::optional<TaskbarPosition>> edge = auto_hide_taskbar_position(*display);
      log_error_with_module(edge);
      taskbar_ = edge.value_or(std::nullopt);
    }
    return std::nullopt;
  }
  // Without a `wparam`, `lparam` may name the section that changed. It is tested for null before
  // the comparison, which reads the text.
  auto* section = reinterpret_cast<const char*>(message.lparam);
  if (!section || section != std::string_view("ImmersiveColorSet")) return std::nullopt;
  base::Result<WindowAppearance> look = system_appearance();
  if (!look) {
    log_error_with_module(base::Error{
        look.error().kind, look.error().number,
        "unable to get system appearance when handling ImmersiveColorSet: " + look.error().text});
    return std::nullopt;
  }
  // The appearance is asked before and after the new look is stored: a change that makes no
  // difference to the answer ends here.
  WindowAppearance before = appearance();
  system_look = *look;
  if (appearance() == before) return std::nullopt;
  set_dark_mode(hwnd, appearance());
  if (glass.is_active()) {
    // Left to the refresh, so that a new look and a new state of the glass give one notice instead
    // of two.
    appearance_notice_waits_ = true;
    glass.request_refresh(false);
  } else if (auto now = callbacks; now->on_appearance_changed) {
    now->on_appearance_changed();
  }
  return std::nullopt;
}

// ---- The graphics device ----

Answer WindowInner::devices_replaced(const WindowMessage& message) {
  // `lparam` is used as a pointer only after the number has matched. The sender waits for the
  // answer, which keeps the devices alive meanwhile.
  if (message.wparam != platform->validation || !renderer) return handled;
  renderer->recover_from_device_loss(*reinterpret_cast<const GpuDevices*>(message.lparam));
  glass.request_refresh(true);
  return handled;
}

}  // namespace vantor
