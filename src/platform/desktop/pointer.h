// The mouse, its wheel and its shape, and fingers on a touch screen.
#pragma once
#include "platform/desktop/types.h"

namespace platform {

// The parts of a window, as WM_NCHITTEST answers.
inline constexpr LRESULT HTNOWHERE = 0;
inline constexpr LRESULT HTCLIENT = 1;
inline constexpr LRESULT HTCAPTION = 2;
inline constexpr LRESULT HTMINBUTTON = 8;
inline constexpr LRESULT HTMAXBUTTON = 9;
inline constexpr LRESULT HTLEFT = 10;
inline constexpr LRESULT HTRIGHT = 11;
inline constexpr LRESULT HTTOP = 12;
inline constexpr LRESULT HTTOPLEFT = 13;
inline constexpr LRESULT HTTOPRIGHT = 14;
inline constexpr LRESULT HTBOTTOM = 15;
inline constexpr LRESULT HTBOTTOMLEFT = 16;
inline constexpr LRESULT HTBOTTOMRIGHT = 17;
inline constexpr LRESULT HTCLOSE = 20;

/// How far from its edge a window that draws its own frame can be resized, at 96 dpi.
inline constexpr int resize_border = 4;

// Buttons held, in the messages of the pointer.
inline constexpr WPARAM MK_LBUTTON = 0x1;
inline constexpr WPARAM MK_RBUTTON = 0x2;
inline constexpr WPARAM MK_SHIFT = 0x4;
inline constexpr WPARAM MK_CONTROL = 0x8;
inline constexpr WPARAM MK_MBUTTON = 0x10;
inline constexpr WPARAM MK_XBUTTON1 = 0x20;
inline constexpr WPARAM MK_XBUTTON2 = 0x40;
inline constexpr WORD XBUTTON1 = 1;
inline constexpr WORD XBUTTON2 = 2;
/// One notch of the wheel. Touchpads give parts of it.
inline constexpr int WHEEL_DELTA = 120;

BOOL GetCursorPos(POINT* point);
/// One of this program's windows, or null.
HWND WindowFromPoint(POINT point);

/// The window gets all that the mouse does, wherever it is. Returns who had it before.
HWND SetCapture(HWND window);
BOOL ReleaseCapture();
HWND GetCapture();

inline constexpr DWORD TME_LEAVE = 0x2;
inline constexpr DWORD TME_NONCLIENT = 0x10;
inline constexpr DWORD HOVER_DEFAULT = 0xFFFFFFFF;
struct TRACKMOUSEEVENT {
  DWORD cbSize = sizeof(TRACKMOUSEEVENT);
  DWORD dwFlags = 0;
  HWND hwndTrack = nullptr;
  DWORD dwHoverTime = HOVER_DEFAULT;
};
/// The next time the mouse leaves that area, the window is told, once.
BOOL TrackMouseEvent(TRACKMOUSEEVENT* track);

/// What the window's thread is busy with on the user's behalf. Only the capture
/// occurs: moving windows and menus are the desktop's.
struct GUITHREADINFO {
  DWORD cbSize = sizeof(GUITHREADINFO);
  HWND hwndCapture = nullptr;
  HWND hwndMenuOwner = nullptr;
  HWND hwndMoveSize = nullptr;
};
/// `thread` is 0: the one that has the windows.
BOOL GetGUIThreadInfo(DWORD thread, GUITHREADINFO* info);

inline constexpr int PT_TOUCH = 2;
inline constexpr int PT_MOUSE = 4;
/// Knows only the pointer whose message is being handled.
BOOL GetPointerType(DWORD pointer, int* type);

using HCURSOR = struct CursorImage*;

// What LoadImageW can load: the system's cursors.
inline constexpr int IDC_ARROW = 32512;
inline constexpr int IDC_IBEAM = 32513;
inline constexpr int IDC_CROSS = 32515;
inline constexpr int IDC_SIZENWSE = 32642;
inline constexpr int IDC_SIZENESW = 32643;
inline constexpr int IDC_SIZEWE = 32644;
inline constexpr int IDC_SIZENS = 32645;
inline constexpr int IDC_NO = 32648;
inline constexpr int IDC_HAND = 32649;
inline constexpr UINT IMAGE_CURSOR = 2;
inline constexpr UINT LR_DEFAULTSIZE = 0x40;
inline constexpr UINT LR_SHARED = 0x8000;
/// From the user's cursor theme. Null where the theme has no such shape.
HCURSOR LoadImageW(const void* module, int id, UINT type, int width, int height, UINT flags);
/// Null shows none. Returns the one before.
HCURSOR SetCursor(HCURSOR cursor);

}  // namespace platform
