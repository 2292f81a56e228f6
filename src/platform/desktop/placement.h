// Where windows are, and whether they are shown. What was set can be read back
// at once, also before the desktop has carried it out; where it decides otherwise,
// the window hears of it. Without a window manager the layer itself maximises,
// restores and focuses.
#pragma once
#include "platform/desktop/types.h"

namespace platform {

inline constexpr UINT SWP_NOSIZE = 0x1;
inline constexpr UINT SWP_NOMOVE = 0x2;
inline constexpr UINT SWP_NOZORDER = 0x4;
inline constexpr UINT SWP_NOACTIVATE = 0x10;
inline constexpr UINT SWP_FRAMECHANGED = 0x20;
inline constexpr UINT SWP_HIDEWINDOW = 0x80;

/// The stacking order can't be set: `after` is null. A window without any of
/// WS_OVERLAPPEDWINDOW that covers a monitor is full screen: no panel lies over it.
BOOL SetWindowPos(HWND window, HWND after, int x, int y, int width, int height, UINT flags);

inline constexpr UINT SW_HIDE = 0;
inline constexpr UINT SW_SHOWNORMAL = 1;
inline constexpr UINT SW_SHOWMINIMIZED = 2;
inline constexpr UINT SW_SHOWMAXIMIZED = 3;
inline constexpr UINT SW_MAXIMIZE = 3;
inline constexpr UINT SW_SHOWNOACTIVATE = 4;
inline constexpr UINT SW_MINIMIZE = 6;
inline constexpr UINT SW_RESTORE = 9;

inline constexpr UINT WPF_RESTORETOMAXIMIZED = 2;

struct WINDOWPLACEMENT {
  UINT length = sizeof(WINDOWPLACEMENT);
  UINT flags = 0;
  UINT showCmd = 0;
  POINT ptMinPosition{};
  POINT ptMaxPosition{};
  /// Where the window is when it is neither maximised nor minimised nor full screen.
  RECT rcNormalPosition{};
};
static_assert(sizeof(WINDOWPLACEMENT) == 44);

BOOL GetWindowPlacement(HWND window, WINDOWPLACEMENT* placement);
BOOL SetWindowPlacement(HWND window, const WINDOWPLACEMENT* placement);
BOOL ShowWindowAsync(HWND window, UINT command);

BOOL IsWindowVisible(HWND window);
BOOL IsIconic(HWND window);
BOOL IsZoomed(HWND window);

BOOL GetWindowRect(HWND window, RECT* rect);
/// From 0, 0 on.
BOOL GetClientRect(HWND window, RECT* rect);
BOOL ClientToScreen(HWND window, POINT* point);
BOOL ScreenToClient(HWND window, POINT* point);

// Who has the keyboard.
/// Null when no window of this program has it.
HWND GetActiveWindow();
HWND GetForegroundWindow();
BOOL SetActiveWindow(HWND window);
BOOL SetFocus(HWND window);
/// Asks the desktop to bring the window to the front.
BOOL SetForegroundWindow(HWND window);

}  // namespace platform
