// The shapes of the mouse pointer, from the user's theme.
#include <X11/Xcursor/Xcursor.h>

#include <map>

#include "platform/desktop/pointer.h"
#include "platform/desktop/pointer_events.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

// Links a system cursor's number to its theme names, which LoadImageW tries from left to right.
struct Shape {
  int id;
  const char* names[2];  // in themes, and in old ones
};
constexpr Shape shapes[] = {
    {IDC_ARROW, {"default", "left_ptr"}},
    {IDC_IBEAM, {"text", "xterm"}},
    {IDC_CROSS, {"crosshair", "cross"}},
    {IDC_SIZENWSE, {"nwse-resize", "bottom_right_corner"}},
    {IDC_SIZENESW, {"nesw-resize", "bottom_left_corner"}},
    {IDC_SIZEWE, {"ew-resize", "sb_h_double_arrow"}},
    {IDC_SIZENS, {"ns-resize", "sb_v_double_arrow"}},
    {IDC_NO, {"not-allowed", "crossed_circle"}},
    {IDC_HAND, {"pointer", "hand2"}},
};

// Null stands for a hidden pointer.
HCURSOR shown_cursor = nullptr;
// Also remembers failures, as null, so that a missing shape isn't searched for again.
std::map<int, HCURSOR> loaded;

// The one-pixel bitmap serves as both picture and mask; its mask bit is 0, so nothing is drawn. It
// needs a connection, which SetCursor checks beforehand.
Cursor no_cursor() {
  static const Cursor empty = [] {
    X11& x = *x11();
    char nothing = 0;
    Pixmap pixels = XCreateBitmapFromData(x.display, x.root, &nothing, 1, 1);
    XColor black{};
    Cursor cursor = XCreatePixmapCursor(x.display, pixels, pixels, &black, &black, 0, 0);
    XFreePixmap(x.display, pixels);
    return cursor;
  }();
  return empty;
}

}  // namespace

HCURSOR LoadImageW(const void*, int id, UINT type, int, int, UINT) {
  if (type != IMAGE_CURSOR || !x11()) return nullptr;
  auto [place, is_new] = loaded.try_emplace(id, nullptr);
  for (const Shape& shape : shapes) {
    if (shape.id != id || !is_new) continue;
    for (const char* name : shape.names) {
      if (place->second) break;
      // The handle is the X cursor's number itself, so a failed load gives null and the old name
      // gets its turn.
      place->second = reinterpret_cast<HCURSOR>(XcursorLibraryLoadCursor(x11()->display, name));
    }
  }
  return place->second;
}

HCURSOR SetCursor(HCURSOR cursor) {
  // Remembered even without a display, so the returned previous cursor stays right.
  HCURSOR before = std::exchange(shown_cursor, cursor);
  if (!x11()) return before;
  Cursor native = cursor ? reinterpret_cast<Cursor>(cursor) : no_cursor();
  for (const WindowRef& window : all_windows()) {
    // The window's record tells what it already shows, which spares the server repeated requests
    // when the cursor is set on each move.
    if (!window->native || std::exchange(window->cursor, native) == native) continue;
    XDefineCursor(x11()->display, window->native, native);
  }
  return before;
}

// Opposite edges and corners share a shape. Other parts give null, which leaves the cursor to the
// caller.
HCURSOR frame_cursor(LRESULT part) {
  auto cursor = [](int id) { return LoadImageW(nullptr, id, IMAGE_CURSOR, 0, 0, LR_SHARED); };
  switch (part) {
    case HTLEFT:
    case HTRIGHT: return cursor(IDC_SIZEWE);
    case HTTOP:
    case HTBOTTOM: return cursor(IDC_SIZENS);
    case HTTOPLEFT:
    case HTBOTTOMRIGHT: return cursor(IDC_SIZENWSE);
    case HTTOPRIGHT:
    case HTBOTTOMLEFT: return cursor(IDC_SIZENESW);
  }
  return nullptr;
}

}  // namespace platform
