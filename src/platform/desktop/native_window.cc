/*
 * Creates the X window behind a WindowRecord and writes the properties by which window manager and
 * desktop know it. create_native_window selects the events and describes the program but leaves
 * the window unmapped, so the properties are there before it is first seen. The hint setters
 * translate style bits and sizes and are called again when these change. The last two functions go
 * the other way and read what the window manager has done. Except for creation and destruction,
 * the functions here need a display, as they use x11() unchecked.
 */
#include "platform/desktop/native_window.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>

#include "platform/desktop/x11.h"

namespace platform {
namespace {

constexpr long icon[] = {
#include "icon.inc"  // drawn from icon.svg
};

// Xlib wants format 32 as an array of long, even where a long has 64 bits; an array of 32-bit
// integers would be misread.
void set_longs(XWindow window, Atom property, Atom type, std::span<const long> values) {
  XChangeProperty(x11()->display, window, property, type, 32, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(values.data()),
                  static_cast<int>(values.size()));
}

/// Keys come as plain X events, which input methods can take away. The pointer comes through
/// XInput, which tells finer wheel steps and touches.
void select_events(XWindow window) {
  // Each call replaces this client's whole mask for the window, so another event must be added
  // here, not in a second call.
  XSelectInput(x11()->display, window,
               KeyPressMask | KeyReleaseMask | KeymapStateMask | FocusChangeMask | ExposureMask |
                   StructureNotifyMask | PropertyChangeMask);
  // One bit for each event number, sized so that the highest XInput event still fits.
  std::array<unsigned char, XIMaskLen(XI_LASTEVENT)> bits{};
  for (int event : {XI_ButtonPress, XI_ButtonRelease, XI_Motion, XI_Enter, XI_Leave, XI_TouchBegin,
                    XI_TouchUpdate, XI_TouchEnd}) {
    XISetMask(bits.data(), event);
  }
  // Master devices only: asking for all devices would report a movement for the physical mouse as
  // well as for its master pointer.
  XIEventMask mask{XIAllMasterDevices, static_cast<int>(bits.size()), bits.data()};
  XISelectEvents(x11()->display, window, &mask, 1);
}

void describe_program(XWindow window, const char* title) {
  X11& x = *x11();
  XWMHints hints{};
  // Without the input hint some window managers would not give the window the keyboard.
  hints.flags = InputHint | StateHint;
  hints.input = true;
  hints.initial_state = NormalState;
  XSetWMProperties(x.display, window, nullptr, nullptr, nullptr, 0, nullptr, &hints, nullptr);
  // With WM_DELETE_WINDOW the close button sends a message; without it the window manager may cut
  // the whole connection. _NET_WM_PING promises that pings are answered.
  std::array protocols{x.atoms.WM_DELETE_WINDOW, x.atoms._NET_WM_PING};
  XSetWMProtocols(x.display, window, protocols.data(), protocols.size());
  set_longs(window, x.atoms._NET_WM_PID, XA_CARDINAL, std::array{static_cast<long>(getpid())});
  set_longs(window, x.atoms._NET_WM_ICON, XA_CARDINAL, icon);
  // Ends the desktop's "starting" cursor.
  if (const char* id = std::getenv("DESKTOP_STARTUP_ID")) {
    XChangeProperty(x.display, window, x.atoms._NET_STARTUP_ID, x.atoms.UTF8_STRING, 8,
                    PropModeReplace, reinterpret_cast<const unsigned char*>(id),
                    static_cast<int>(std::string_view(id).size()));
  }
  set_native_title(window, title);
  set_native_class(window, program_invocation_short_name);
}

}  // namespace

unsigned long create_native_window(const WindowRecord& window, const char* title) {
  if (!x11()) return 0;
  X11& x = *x11();
  XSetWindowAttributes attributes{};
  attributes.background_pixel = BlackPixel(x.display, DefaultScreen(x.display));
  // While the window is being resized its old picture stays where it was.
  attributes.bit_gravity = NorthWestGravity;
  // X refuses a width or height of 0, so an empty rectangle becomes one pixel.
  XWindow native =
      XCreateWindow(x.display, x.root, window.rect.left, window.rect.top,
                    static_cast<unsigned>(std::max(1, width_of(window.rect))),
                    static_cast<unsigned>(std::max(1, height_of(window.rect))), 0, CopyFromParent,
                    InputOutput, CopyFromParent, CWBackPixel | CWBitGravity, &attributes);
  select_events(native);
  describe_program(native, title);
  bool is_tool = window.extended_style & WS_EX_TOOLWINDOW;
  set_longs(native, x.atoms._NET_WM_WINDOW_TYPE, XA_ATOM,
            std::array{static_cast<long>(is_tool ? x.atoms._NET_WM_WINDOW_TYPE_UTILITY
                                                 : x.atoms._NET_WM_WINDOW_TYPE_NORMAL)});
  if (is_tool) {
    // Written directly, which works only before the window is mapped; later, states must be asked
    // for by a message to the root window.
    set_longs(native, x.atoms._NET_WM_STATE, XA_ATOM,
              std::array{static_cast<long>(x.atoms._NET_WM_STATE_SKIP_TASKBAR)});
  }
  // The renderer reaches the window over a connection of its own.
  XSync(x.display, false);
  return native;
}

void destroy_native_window(unsigned long native) {
  if (!x11()) return;
  XDestroyWindow(x11()->display, native);
  // Requests wait in Xlib's buffer; without the flush the window could stay on the screen until
  // something else sends it.
  XFlush(x11()->display);
}

void set_native_title(unsigned long native, std::string_view title) {
  X11& x = *x11();
  // WM_NAME is for older window managers, _NET_WM_NAME for those that follow the newer desktop
  // standard.
  for (Atom property : {static_cast<Atom>(XA_WM_NAME), x.atoms._NET_WM_NAME}) {
    XChangeProperty(x.display, native, property, x.atoms.UTF8_STRING, 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(title.data()),
                    static_cast<int>(title.size()));
  }
}

void set_native_class(unsigned long native, const std::string& id) {
  // XClassHint takes pointers to writable text, hence the copy. Instance and class get the same
  // name.
  std::string name = id;
  XClassHint hint{name.data(), name.data()};
  XSetClassHint(x11()->display, native, &hint);
}

void set_frame_hints(const WindowRecord& window) {
  // The first number says which of the others count: 1 for the functions, 2 for the decorations.
  // The last two stay 0 and are not flagged.
  constexpr long functions_flag = 1, decorations_flag = 2;
  constexpr long resize = 2, move = 4, minimize = 8, maximize = 16, close = 32;
  // Moving and closing are allowed whatever the style. With a thick frame and a minimise box the
  // sum is 4 + 32 + 2 + 8 = 46.
  long functions = move | close;
  if (window.style & WS_THICKFRAME) functions |= resize;
  if (window.style & WS_MINIMIZEBOX) functions |= minimize;
  if (window.style & WS_MAXIMIZEBOX) functions |= maximize;
  // WS_CAPTION is compared as a whole, since a style may have only some of its bits. The result is
  // 1 for a full frame or 0 for none.
  long decorations = window.has_system_frame && (window.style & WS_CAPTION) == WS_CAPTION;
  X11& x = *x11();
  set_longs(window.native, x.atoms._MOTIF_WM_HINTS, x.atoms._MOTIF_WM_HINTS,
            std::array{functions_flag | decorations_flag, functions, decorations, 0l, 0l});
}

void set_size_hints(const WindowRecord& window, POINT smallest) {
  XSizeHints hints{};
  // The place is that of the drawing area, whatever frame the window gets.
  hints.flags = USPosition | PPosition | USSize | PSize | PWinGravity | PMinSize;
  hints.win_gravity = StaticGravity;
  hints.x = window.rect.left;
  hints.y = window.rect.top;
  hints.width = width_of(window.rect);
  hints.height = height_of(window.rect);
  // The window may name no smallest size, which arrives as 0; at least one pixel is asked for.
  hints.min_width = std::max(1, smallest.x);
  hints.min_height = std::max(1, smallest.y);
  bool is_resizable = window.style & WS_THICKFRAME;
  // A window that covers a monitor must be free to do so.
  if (!is_resizable && !window.covers_monitor && (window.style & WS_CAPTION)) {
    // Equal limits fix the size, and `smallest` no longer counts. They must be renewed before each
    // resize, or the old ones would hold the window back; ask_for_place does it in that order.
    hints.flags |= PMaxSize;
    hints.min_width = hints.max_width = std::max(1, hints.width);
    hints.min_height = hints.max_height = std::max(1, hints.height);
  }
  XSetWMNormalHints(x11()->display, window.native, &hints);
}

FrameSize frame_around(const WindowRecord& window) {
  std::vector<long> sizes = read_longs(window.native, x11()->atoms._NET_FRAME_EXTENTS, XA_CARDINAL);
  // The property is missing until a window manager sets it; the frame then counts as 0 on all
  // sides.
  if (sizes.size() < 4) return {};
  // Another program writes these numbers, so each is kept within 0 and 1000. Their order is left,
  // right, top, bottom, as in FrameSize.
  auto size = [&](size_t side) { return static_cast<LONG>(std::clamp(sizes[side], 0l, 1000l)); };
  return {size(0), size(1), size(2), size(3)};
}

// X lets only one client at a time redirect the root's children, and that is the window manager.
// Asked anew on each call, as one may start or end meanwhile.
bool has_window_manager() {
  XWindowAttributes root;
  return XGetWindowAttributes(x11()->display, x11()->root, &root) &&
         (root.all_event_masks & SubstructureRedirectMask);
}

}  // namespace platform
