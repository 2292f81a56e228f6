// Messages: what a window is told, and the queue through which it is told. One
// thread has windows; it gets and dispatches the messages. Other threads may
// post and send to its windows.
//
// The layer never calls a window procedure from inside a request, but for
// SendMessageW and what comes with a window's making, first placing and end.
// What changes besides is told by GetMessageW, in the order in which it happened.
#pragma once
#include "platform/desktop/types.h"

namespace platform {

struct MSG {
  HWND hwnd;
  UINT message;
  WPARAM wParam;
  LPARAM lParam;
  /// On GetTickCount()'s clock.
  DWORD time;
  POINT pt;
};

/// Waits for the next message; 0 once it is WM_QUIT. Takes no filter: the last
/// three arguments are null and 0.
BOOL GetMessageW(MSG* message, HWND window, UINT first, UINT last);
LRESULT DispatchMessageW(const MSG* message);
/// Posts keep their order.
BOOL PostMessageW(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
/// Returns once the window has handled the message, from other threads too.
/// Called there without a lock that the window's thread may want.
LRESULT SendMessageW(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
/// Ends the loop behind the messages that wait already.
void PostQuitMessage(int exit_code);

/// Ticks again and again, as WM_TIMER. `callback` is null.
std::uintptr_t SetTimer(HWND window, std::uintptr_t id, UINT milliseconds, const void* callback);
BOOL KillTimer(HWND window, std::uintptr_t id);

/// Milliseconds; starts again at 0 after 49.7 days.
DWORD GetTickCount();
/// When the message that is being handled came up, and what it says besides.
LONG GetMessageTime();
LPARAM GetMessageExtraInfo();

// WM_PAINT comes when nothing else waits, as long as a part of the window is
// invalid and it can be seen. Only whole windows are painted: `rect` is ignored. Its
// `wparam` is 1 when the screen has lost what was drawn.
BOOL InvalidateRect(HWND window, const RECT* rect, BOOL erase);
BOOL ValidateRect(HWND window, const RECT* rect);
inline constexpr UINT RDW_INVALIDATE = 0x1;
BOOL RedrawWindow(HWND window, const RECT* rect, const void* region, UINT flags);

// clang-format off
inline constexpr UINT
    WM_CREATE = 0x01, WM_DESTROY = 0x02, WM_MOVE = 0x03, WM_SIZE = 0x05, WM_ACTIVATE = 0x06,
    WM_PAINT = 0x0F, WM_CLOSE = 0x10, WM_QUIT = 0x12, WM_SYSCOLORCHANGE = 0x15,
    WM_SHOWWINDOW = 0x18, WM_SETTINGCHANGE = 0x1A, WM_CANCELMODE = 0x1F, WM_SETCURSOR = 0x20,
    WM_GETMINMAXINFO = 0x24, WM_INPUTLANGCHANGE = 0x51, WM_DISPLAYCHANGE = 0x7E,
    WM_NCCREATE = 0x81, WM_NCDESTROY = 0x82, WM_NCCALCSIZE = 0x83, WM_NCHITTEST = 0x84,
    WM_NCMOUSEMOVE = 0xA0, WM_NCLBUTTONDOWN = 0xA1, WM_NCLBUTTONUP = 0xA2,
    WM_NCLBUTTONDBLCLK = 0xA3, WM_NCRBUTTONDOWN = 0xA4, WM_NCRBUTTONUP = 0xA5,
    WM_NCMBUTTONDOWN = 0xA7, WM_NCMBUTTONUP = 0xA8,
    WM_KEYDOWN = 0x100, WM_KEYUP = 0x101, WM_CHAR = 0x102, WM_DEADCHAR = 0x103,
    WM_SYSKEYDOWN = 0x104, WM_SYSKEYUP = 0x105, WM_SYSCHAR = 0x106,
    WM_IME_STARTCOMPOSITION = 0x10D, WM_IME_ENDCOMPOSITION = 0x10E, WM_IME_COMPOSITION = 0x10F,
    WM_SYSCOMMAND = 0x112, WM_TIMER = 0x113,
    WM_MOUSEMOVE = 0x200, WM_LBUTTONDOWN = 0x201, WM_LBUTTONUP = 0x202, WM_RBUTTONDOWN = 0x204,
    WM_RBUTTONUP = 0x205, WM_MBUTTONDOWN = 0x207, WM_MBUTTONUP = 0x208, WM_MOUSEWHEEL = 0x20A,
    WM_XBUTTONDOWN = 0x20B, WM_XBUTTONUP = 0x20C, WM_MOUSEHWHEEL = 0x20E,
    WM_ENTERMENULOOP = 0x211, WM_EXITMENULOOP = 0x212, WM_CAPTURECHANGED = 0x215,
    WM_POWERBROADCAST = 0x218, WM_ENTERSIZEMOVE = 0x231, WM_EXITSIZEMOVE = 0x232,
    WM_POINTERUPDATE = 0x245, WM_POINTERDOWN = 0x246, WM_POINTERUP = 0x247,
    WM_POINTERCAPTURECHANGED = 0x24C, WM_NCMOUSELEAVE = 0x2A2, WM_MOUSELEAVE = 0x2A3,
    WM_WTSSESSION_CHANGE = 0x2B1, WM_DPICHANGED = 0x2E0, WM_THEMECHANGED = 0x31A,
    WM_DWMCOMPOSITIONCHANGED = 0x31E, WM_DWMCOLORIZATIONCOLORCHANGED = 0x320,
    WM_USER = 0x400;
// clang-format on

// WM_ACTIVATE
inline constexpr WORD WA_INACTIVE = 0;
inline constexpr WORD WA_ACTIVE = 1;
// WM_SIZE
inline constexpr WPARAM SIZE_RESTORED = 0;
inline constexpr WPARAM SIZE_MINIMIZED = 1;
inline constexpr WPARAM SIZE_MAXIMIZED = 2;
// WM_SYSCOMMAND
inline constexpr WPARAM SC_MINIMIZE = 0xF020;
inline constexpr WPARAM SC_MAXIMIZE = 0xF030;
inline constexpr WPARAM SC_CLOSE = 0xF060;
inline constexpr WPARAM SC_KEYMENU = 0xF100;
inline constexpr WPARAM SC_RESTORE = 0xF120;

/// WM_GETMINMAXINFO
struct MINMAXINFO {
  POINT ptReserved;
  POINT ptMaxSize;
  POINT ptMaxPosition;
  POINT ptMinTrackSize;
  POINT ptMaxTrackSize;
};

/// WM_NCCALCSIZE: the first is the window's rectangle, to be made the client area.
struct NCCALCSIZE_PARAMS {
  RECT rgrc[3];
  void* lppos;
};

}  // namespace platform
