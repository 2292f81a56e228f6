/*
 * Answers the desktop window manager's calls on X11. Attribute calls check the window and the
 * size, then ask the compositor in force, set a property for the window manager or accept the
 * value without effect. The timing calls share one refresh rate, measured at first use, and
 * DwmFlush paces its callers by a steady clock with that period.
 */
#include "platform/desktop/composition.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <thread>

#include "platform/desktop/window.h"
#include "platform/desktop/x11.h"
#include "platform/os/program.h"

namespace platform {
namespace {

/// Thousandths of refreshes a second, of the fastest screen that is on.
uint32_t read_refresh_rate() {
  constexpr uint32_t usual = 60'000;
  // The timing calls may come from any thread, so this doesn't use the connection of x11().
  OwnConnection display;
  if (!display) return usual;
  XRRScreenResources* all = XRRGetScreenResourcesCurrent(display, DefaultRootWindow(+display));
  double fastest = 0;
  for (int i = 0; all && i < all->ncrtc; ++i) {
    XRRCrtcInfo* screen = XRRGetCrtcInfo(display, all, all->crtcs[i]);
    for (int m = 0; screen && m < all->nmode; ++m) {
      const XRRModeInfo& mode = all->modes[m];
      // A screen that is off has mode 0 and matches nothing here. Modes without totals are skipped
      // because the next line divides by them.
      if (mode.id != screen->mode || !mode.hTotal || !mode.vTotal) continue;
      // Pixels a second divided by the pixels of a whole refresh, blanking included: 148,500,000 /
      // 2200 / 1125 = 60.
      fastest = std::max(fastest, double(mode.dotClock) / mode.hTotal / mode.vTotal);
    }
    if (screen) XRRFreeCrtcInfo(screen);
  }
  if (all) XRRFreeScreenResources(all);
  // A virtual screen tells nonsense or nothing.
  return fastest >= 20 && fastest <= 1000 ? static_cast<uint32_t>(fastest * 1000) : usual;
}

uint32_t refresh_rate() {
  // Later calls get this first result, even if the screens have changed since.
  static const uint32_t rate = read_refresh_rate();
  return rate;
}

}  // namespace

// Initialised at compile time, so in_force points to a finished object even while other static
// objects are being constructed.
constinit Compositor the_compositor;
std::atomic<Compositor*> Compositor::in_force = &the_compositor;

bool Compositor::is_running() {
  if (!x11()) return false;
  // A running compositor owns the selection named after its screen, such as "_NET_WM_CM_S0".
  std::string name = "_NET_WM_CM_S" + std::to_string(DefaultScreen(x11()->display));
  return XGetSelectionOwner(x11()->display, XInternAtom(x11()->display, name.c_str(), false)) != 0;
}

HRESULT Compositor::set_backdrop(HWND, DWORD type) {
  return type == DWMSBT_NONE ? S_OK : E_FAIL;
}

DWORD Compositor::backdrop(HWND) {
  return DWMSBT_NONE;
}

HRESULT DwmSetWindowAttribute(HWND window, DWORD attribute, const void* value, DWORD size) {
  if (!IsWindow(window) || size != sizeof(DWORD)) return E_INVALIDARG;
  DWORD number = 0;
  // Copied by bytes because the caller's pointer needn't be aligned for a DWORD.
  std::memcpy(&number, value, sizeof number);
  switch (attribute) {
    case DWMWA_SYSTEMBACKDROP_TYPE: return compositor().set_backdrop(window, number);
    case DWMWA_USE_IMMERSIVE_DARK_MODE:
      // Without a native window there is nothing to mark, and the call still succeeds.
      if (unsigned long native = native_window(window)) {
        const char* variant = number ? "dark" : "light";
        ::Display* display = x11()->display;
        XChangeProperty(display, native, XInternAtom(display, "_GTK_THEME_VARIANT", false),
                        x11()->atoms.UTF8_STRING, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(variant),
                        static_cast<int>(std::strlen(variant)));
      }
      return S_OK;
    // Window managers draw borders and corners as they like, and none where the window does.
    case DWMWA_BORDER_COLOR:
    case DWMWA_WINDOW_CORNER_PREFERENCE: return S_OK;
  }
  return E_INVALIDARG;
}

HRESULT DwmGetWindowAttribute(HWND window, DWORD attribute, void* value, DWORD size) {
  if (!IsWindow(window) || size != sizeof(DWORD)) return E_INVALIDARG;
  // Stays 0 for the thickness of the visible border.
  DWORD number = 0;
  if (attribute == DWMWA_SYSTEMBACKDROP_TYPE) {
    number = compositor().backdrop(window);
  } else if (attribute != DWMWA_VISIBLE_FRAME_BORDER_THICKNESS) {
    return E_INVALIDARG;
  }
  std::memcpy(value, &number, sizeof number);
  return S_OK;
}

HRESULT DwmExtendFrameIntoClientArea(HWND window, const MARGINS*) {
  return IsWindow(window) ? S_OK : E_INVALIDARG;
}

HRESULT DwmIsCompositionEnabled(BOOL* enabled) {
  *enabled = compositor().is_running();
  return S_OK;
}

HRESULT DwmGetCompositionTimingInfo(HWND, DWM_TIMING_INFO* info) {
  info->rateRefresh = {refresh_rate(), 1000};
  // Widened to 64 bits and multiplied before dividing, to keep precision. A frequency of
  // 10,000,000 at 60,000 thousandths gives 166,666 steps.
  info->qpcRefreshPeriod = static_cast<uint64_t>(performance_frequency) * 1000 / refresh_rate();
  return S_OK;
}

HRESULT DwmFlush() {
  // X11 tells no refreshes: even steps of a clock of our own are as good for pacing.
  using Clock = std::chrono::steady_clock;
  static const Clock::time_point start = Clock::now();
  // A rate in thousandths turns 10^12 into nanoseconds: 60,000 gives 16,666,666.
  static const std::chrono::nanoseconds period(uint64_t{1'000'000'000'000} / refresh_rate());
  // Counting whole periods from a fixed start keeps late callers from shifting the beat. A call 40
  // ms after the start has 2 periods behind it and sleeps until the third ends, at about 50 ms.
  auto steps = (Clock::now() - start) / period;
  std::this_thread::sleep_until(start + (steps + 1) * period);
  return S_OK;
}

}  // namespace platform
