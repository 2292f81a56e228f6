// The monitors, and how finely they are to be drawn on.
#pragma once
#include <atomic>
#include <string>
#include <vector>

#include "platform/desktop/types.h"

namespace platform {

using HMONITOR = struct MonitorName*;

/// `device` and `rect` are null. All handles are given to `each`, which answers
/// whether it wants more.
using MONITORENUMPROC = BOOL (*)(HMONITOR, void* device, RECT* rect, LPARAM argument);
BOOL EnumDisplayMonitors(void* device, const RECT* rect, MONITORENUMPROC each, LPARAM argument);

inline constexpr DWORD MONITORINFOF_PRIMARY = 1;

struct MONITORINFOEXW {
  DWORD cbSize = sizeof(MONITORINFOEXW);
  RECT rcMonitor{};
  /// The monitor without panels and docks.
  RECT rcWork{};
  DWORD dwFlags = 0;
  /// The same in every run; cut to 31 units and filled up with 0.
  char16_t szDevice[32]{};
};
static_assert(sizeof(MONITORINFOEXW) == 104);

/// Fails for a monitor that was unplugged.
BOOL GetMonitorInfoW(HMONITOR monitor, MONITORINFOEXW* info);

inline constexpr DWORD MONITOR_DEFAULTTONULL = 0;
inline constexpr DWORD MONITOR_DEFAULTTOPRIMARY = 1;
inline constexpr DWORD MONITOR_DEFAULTTONEAREST = 2;
HMONITOR MonitorFromPoint(POINT point, DWORD otherwise);
/// The one that shows most of the window.
HMONITOR MonitorFromWindow(HWND window, DWORD otherwise);

inline constexpr int MDT_EFFECTIVE_DPI = 0;
/// Both directions are equal: the desktop has one scale for all monitors.
HRESULT GetDpiForMonitor(HMONITOR monitor, int type, UINT* horizontal, UINT* vertical);
/// 0 for a window that is gone.
UINT GetDpiForWindow(HWND window);

/// The source behind these calls; a test puts its own in force (platform/os/testing/stand_in.h).
class Monitors {
 public:
  static std::atomic<Monitors*> in_force;

  struct Monitor {
    std::string name;
    RECT area{};
    bool is_primary = false;
  };

  constexpr Monitors() = default;
  virtual ~Monitors() = default;

  /// Never empty while there is a display.
  virtual std::vector<Monitor> list();
  /// What panels leave free of all monitors together.
  virtual RECT work_area();
  virtual UINT dpi();
};

inline Monitors& monitors() {
  return *Monitors::in_force;
}

}  // namespace platform
