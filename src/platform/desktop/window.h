// Windows: how they are made, what is kept with them, and what they do by
// default. The window's rectangle is the area that the program draws in; a frame
// that the desktop puts around it lies outside and has no size here.
#pragma once
#include <string>

#include "platform/desktop/messages.h"

namespace platform {

using WNDPROC = LRESULT (*)(HWND, UINT, WPARAM, LPARAM);

struct WNDCLASSW {
  UINT style = 0;
  WNDPROC lpfnWndProc = nullptr;
  const char* lpszClassName = nullptr;
};

/// 0 when the name is taken.
WORD RegisterClassW(const WNDCLASSW* window_class);

inline const HWND HWND_MESSAGE = reinterpret_cast<HWND>(-3);
inline constexpr int CW_USEDEFAULT = static_cast<int>(0x80000000);

inline constexpr DWORD WS_THICKFRAME = 0x40000;
inline constexpr DWORD WS_SYSMENU = 0x80000;
inline constexpr DWORD WS_MINIMIZEBOX = 0x20000;
inline constexpr DWORD WS_MAXIMIZEBOX = 0x10000;
inline constexpr DWORD WS_CAPTION = 0xC00000;
inline constexpr DWORD WS_OVERLAPPEDWINDOW = 0xCF0000;
inline constexpr DWORD WS_EX_TOOLWINDOW = 0x80;
inline constexpr DWORD WS_EX_APPWINDOW = 0x40000;
inline constexpr DWORD WS_EX_NOREDIRECTIONBITMAP = 0x200000;

/// WM_NCCREATE and WM_CREATE.
struct CREATESTRUCTW {
  void* lpCreateParams;
  int cy;
  int cx;
  int y;
  int x;
  LONG style;
  const char* lpszName;
  const char* lpszClass;
  DWORD dwExStyle;
};

/// Null when the window couldn't be made or its procedure refused WM_NCCREATE.
/// The native window exists by then. `parent` is null or HWND_MESSAGE: such a
/// window only has messages. The window isn't shown yet.
HWND CreateWindowExW(DWORD extended_style, const char* class_name, const char* title, DWORD style,
                     int x, int y, int width, int height, HWND parent, const void* menu,
                     const void* instance, void* parameter);
/// WM_DESTROY and WM_NCDESTROY come inside.
BOOL DestroyWindow(HWND window);
BOOL IsWindow(HWND window);

inline constexpr int GWL_STYLE = -16;
inline constexpr int GWL_EXSTYLE = -20;
inline constexpr int GWLP_USERDATA = -21;
LONG_PTR GetWindowLongPtrW(HWND window, int index);
/// Returns the value before. A style takes effect with SetWindowPos and SWP_FRAMECHANGED.
LONG_PTR SetWindowLongPtrW(HWND window, int index, LONG_PTR value);
BOOL SetWindowTextW(HWND window, const char* text);

/// What a window procedure leaves to the system: closing, system commands,
/// moving and resizing by the frame. A procedure that answers WM_NCCALCSIZE
/// itself draws its own frame, and the desktop puts none around the window.
LRESULT DefWindowProcW(HWND window, UINT message, WPARAM wparam, LPARAM lparam);

/// The number that the display gives the window, for whoever draws in it; 0 for
/// a message-only one.
unsigned long native_window(HWND window);
/// The name by which the desktop groups the program's windows and finds its icon.
void set_application_id(HWND window, const std::string& id);

}  // namespace platform
