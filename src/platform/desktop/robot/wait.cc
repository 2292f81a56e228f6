/*
 * Runs the calling thread's message loop until a condition holds or time is up. A timer on a
 * hidden window wakes the loop, so the condition and the deadline are looked at even when no other
 * message comes. settle() builds on this: it lets a pause go by, waits until the window manager
 * has answered an Echo, and pauses once more.
 */
#include "platform/desktop/robot/wait.h"

#include <X11/Xlib.h>

#include "platform/desktop/window.h"

namespace platform::robot {
namespace {

/// A window whose timer keeps the loop going.
HWND make_clock() {
  WNDCLASSW description{.lpfnWndProc = DefWindowProcW, .lpszClassName = "TestClock"};
  RegisterClassW(&description);
  return CreateWindowExW(0, "TestClock", nullptr, 0, 0, 0, 0, 0, HWND_MESSAGE, nullptr, nullptr,
                         nullptr);
}

/// The window manager does things in order. So once it has told how wide a window's frame would be,
/// it has done all that it was asked before.
class Echo {
 public:
  Echo() {
    // Where no window manager has announced itself, window_ stays None and has_come() is true at
    // once, instead of waiting for an answer that nobody gives.
    if (!display_ || !has(DefaultRootWindow(display_), "_NET_SUPPORTING_WM_CHECK")) return;
    const ::Window root = DefaultRootWindow(display_);
    window_ = XCreateSimpleWindow(display_, root, 0, 0, 1, 1, 0, 0, 0);
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = window_;
    event.xclient.message_type = XInternAtom(display_, "_NET_REQUEST_FRAME_EXTENTS", False);
    event.xclient.format = 32;
    // Needs no flush: the property query in has_come() waits for a reply, and so sends what is
    // queued first.
    XSendEvent(display_, root, False, SubstructureRedirectMask | SubstructureNotifyMask, &event);
  }
  ~Echo() {
    if (display_) XCloseDisplay(display_);
  }
  bool has_come() const { return !window_ || has(window_, "_NET_FRAME_EXTENTS"); }

 private:
  bool has(::Window window, const char* property) const {
    Atom type = None;
    int format;
    unsigned long count, left;
    unsigned char* bytes = nullptr;
    // A length of 0 fetches no data. The type alone tells whether the property exists, as it is
    // None for one that doesn't.
    XGetWindowProperty(display_, window, XInternAtom(display_, property, False), 0, 0, False,
                       AnyPropertyType, &type, &format, &count, &left, &bytes);
    if (bytes) XFree(bytes);
    return type != None;
  }

  ::Display* const display_ = XOpenDisplay(nullptr);
  ::Window window_ = None;
};

}  // namespace

bool wait(const std::function<bool()>& done, std::chrono::nanoseconds at_most) {
  static const HWND clock = make_clock();
  auto deadline = std::chrono::steady_clock::now() + at_most;
  SetTimer(clock, 1, 5, nullptr);
  bool reached = false;
  // The condition comes first, so it is tried at least once, even with no time given, and once
  // more after the deadline has passed.
  while (!(reached = done()) && std::chrono::steady_clock::now() < deadline) {
    MSG message;
    GetMessageW(&message, nullptr, 0, 0);
    DispatchMessageW(&message);
  }
  KillTimer(clock, 1);
  return reached;
}

void settle() {
  const auto never = [] { return false; };
  // A condition that never holds makes this a pause in which messages are still handled.
  wait(never, std::chrono::milliseconds(75));
  const Echo echo;
  wait([&] { return echo.has_come(); });
  wait(never, std::chrono::milliseconds(75));
}

}  // namespace platform::robot
