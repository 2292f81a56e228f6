// What the desktop's compositor does for windows, and the pace of the screen.
#pragma once
#include <atomic>

#include "platform/desktop/types.h"

namespace platform {

inline constexpr DWORD DWMWA_USE_IMMERSIVE_DARK_MODE = 20;
inline constexpr DWORD DWMWA_WINDOW_CORNER_PREFERENCE = 33;
inline constexpr DWORD DWMWA_BORDER_COLOR = 34;
inline constexpr DWORD DWMWA_VISIBLE_FRAME_BORDER_THICKNESS = 37;
inline constexpr DWORD DWMWA_SYSTEMBACKDROP_TYPE = 38;
inline constexpr DWORD DWMWA_COLOR_NONE = 0xFFFFFFFE;
inline constexpr DWORD DWMWA_COLOR_DEFAULT = 0xFFFFFFFF;
inline constexpr DWORD DWMWCP_DEFAULT = 0;
inline constexpr DWORD DWMWCP_ROUND = 2;
inline constexpr DWORD DWMSBT_NONE = 1;
inline constexpr DWORD DWMSBT_TRANSIENTWINDOW = 3;

struct MARGINS {
  int cxLeftWidth, cxRightWidth, cyTopHeight, cyBottomHeight;
};

struct UNSIGNED_RATIO {
  DWORD uiNumerator;
  DWORD uiDenominator;
};
/// The part of Windows' record that is filled in.
struct DWM_TIMING_INFO {
  DWORD cbSize = sizeof(DWM_TIMING_INFO);
  UNSIGNED_RATIO rateRefresh{};
  /// In steps of `performance_frequency` (platform/os/program.h).
  uint64_t qpcRefreshPeriod = 0;
};

HRESULT DwmSetWindowAttribute(HWND window, DWORD attribute, const void* value, DWORD size);
HRESULT DwmGetWindowAttribute(HWND window, DWORD attribute, void* value, DWORD size);
HRESULT DwmExtendFrameIntoClientArea(HWND window, const MARGINS* margins);
HRESULT DwmIsCompositionEnabled(BOOL* enabled);

// These two on any thread.
/// `window` is null.
HRESULT DwmGetCompositionTimingInfo(HWND window, DWM_TIMING_INFO* info);
/// Waits for the screen's next refresh.
HRESULT DwmFlush();

/// The compositor behind these calls; a test puts its own in force. Those of X11
/// offer no backdrops: asking for one fails, and the window stays opaque.
class Compositor {
 public:
  static std::atomic<Compositor*> in_force;

  constexpr Compositor() = default;
  virtual ~Compositor() = default;

  virtual bool is_running();
  virtual HRESULT set_backdrop(HWND window, DWORD type);
  virtual DWORD backdrop(HWND window);
};

inline Compositor& compositor() {
  return *Compositor::in_force;
}

}  // namespace platform
