// What the system does with messages that a window leaves to it.
#include <array>

#include "platform/desktop/keyboard.h"
#include "platform/desktop/monitors.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/pointer.h"
#include "platform/desktop/pointer_events.h"
#include "platform/desktop/window_record.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

/// 0 within `reach` of the beginning, 2 of the end, 1 between them.
int side_of(LONG place, LONG begin, LONG end, LONG reach) {
  // With a range from 100 to 200 and a reach of 8, 107 gives 0, 108 and 191 give 1, and 192 gives
  // 2. In a range too short for both ends, the beginning wins.
  return place < begin + reach ? 0 : place >= end - reach ? 2 : 1;
}

/// The outer pixels of a window that draws its own frame resize it. The corners go on along
/// its edges: in one the size of the border nobody would hit them.
LRESULT hit_test(const WindowRecord& window, POINT point) {
  const RECT& rect = window.rect;
  if (!contains(rect, point)) return HTNOWHERE;
  // Only a window with a sizing style and its own frame gets these edges, and not while it is
  // maximised or covers its monitor.
  bool can_resize = (window.style & WS_THICKFRAME) && !window.has_system_frame && !window.zoomed &&
                    !window.covers_monitor;
  if (!can_resize) return HTCLIENT;
  auto part = [&](LONG reach) {
    constexpr LRESULT parts[3][3] = {{HTTOPLEFT, HTTOP, HTTOPRIGHT},
                                     {HTLEFT, HTCLIENT, HTRIGHT},
                                     {HTBOTTOMLEFT, HTBOTTOM, HTBOTTOMRIGHT}};
    return parts[side_of(point.y, rect.top, rect.bottom, reach)]
                [side_of(point.x, rect.left, rect.right, reach)];
  };
  LONG border = resize_border * static_cast<LONG>(GetDpiForWindow(window.handle)) / 96;
  // The first test decides whether the point is on the border at all, the second widens the
  // corners. With a border of 8, a point 3 below the top and 20 from the left is first HTTOP, then
  // HTTOPLEFT at a reach of 32. A point 20 from both edges stays HTCLIENT.
  return part(border) == HTCLIENT ? HTCLIENT : part(4 * border);
}

void show_window_menu(const WindowRecord& window) {
  XWindow root, child;
  int root_x = 0, root_y = 0, x, y;
  unsigned buttons;
  XQueryPointer(x11()->display, window.native, &root, &child, &root_x, &root_y, &x, &y, &buttons);
  constexpr long core_pointer = 2;
  send_to_root(window.native, x11()->atoms._GTK_SHOW_WINDOW_MENU,
               std::array{core_pointer, long{root_x}, long{root_y}});
}

void carry_out(const WindowRecord& window, WPARAM command) {
  // The low four bits of a system command aren't part of its number: 0xF063 still means SC_CLOSE,
  // 0xF060.
  switch (command & 0xFFF0) {
    // Goes through the window's own procedure, which can keep the window open; left to the
    // default, WM_CLOSE destroys it.
    case SC_CLOSE: call_window(window, WM_CLOSE, 0, 0); break;
    case SC_MINIMIZE: ShowWindowAsync(window.handle, SW_MINIMIZE); break;
    case SC_MAXIMIZE: ShowWindowAsync(window.handle, SW_MAXIMIZE); break;
    case SC_RESTORE: ShowWindowAsync(window.handle, SW_RESTORE); break;
    case SC_KEYMENU:
      if (window.native) show_window_menu(window);
      break;
  }
}

}  // namespace

LRESULT DefWindowProcW(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
  WindowRef window = find_window(handle);
  if (!window) return 0;
  switch (message) {
    // Zero would refuse the creation of the window.
    case WM_NCCREATE: return true;
    case WM_CLOSE: DestroyWindow(handle); return 0;
    case WM_PAINT: ValidateRect(handle, nullptr); return 0;
    // A window that leaves this message to the system accepts the system's frame, and hit_test
    // then offers no edges of its own.
    case WM_NCCALCSIZE: window->has_system_frame = true; return 0;
    // The macros keep the sign, as places left of or above the main screen are negative.
    case WM_NCHITTEST: return hit_test(*window, {GET_X_LPARAM(lparam), GET_Y_LPARAM(lparam)});
    case WM_NCLBUTTONDOWN:
    case WM_NCLBUTTONDBLCLK:
      // A double click on the caption switches between maximised and restored. On other parts it
      // counts as an ordinary press.
      if (message == WM_NCLBUTTONDBLCLK && wparam == WPARAM{HTCAPTION}) {
        carry_out(*window, window->zoomed ? SC_RESTORE : SC_MAXIMIZE);
      } else {
        press_on_frame(handle, static_cast<LRESULT>(wparam),
                       {GET_X_LPARAM(lparam), GET_Y_LPARAM(lparam)});
      }
      return 0;
    case WM_NCRBUTTONUP:
      if (wparam == WPARAM{HTCAPTION}) show_window_menu(*window);
      return 0;
    case WM_SETCURSOR:
      // The low word holds the part that hit_test found. Inside the client area there is no frame
      // shape, and the cursor stays as it was.
      if (HCURSOR shape = frame_cursor(LOWORD(static_cast<WPARAM>(lparam)))) SetCursor(shape);
      return true;
    case WM_SYSKEYDOWN:
      // Posted as a command instead of closing here, so the window's procedure sees WM_SYSCOMMAND
      // first and can handle it.
      if (wparam == VK_F4) PostMessageW(handle, WM_SYSCOMMAND, SC_CLOSE, 0);
      return 0;
    case WM_SYSCOMMAND: carry_out(*window, wparam); return 0;
  }
  return 0;
}

}  // namespace platform
