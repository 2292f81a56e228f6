/*
 * Opens a plain X11 window over a connection of its own and reads back the pixels that others have
 * put there. XSync follows creation and resizing, so that the server has carried them out before
 * another connection uses the window.
 */
#include "platform/gpu/testing/screen_window.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>

#include <chrono>
#include <thread>

#include "base/fatal.h"

namespace platform::gpu {

using namespace std::chrono_literals;

ScreenWindow::ScreenWindow(uint32_t width, uint32_t height, int depth) {
  ::Display* display = XOpenDisplay(nullptr);
  connection_ = display;
  XVisualInfo look;
  if (!display || !XMatchVisualInfo(display, DefaultScreen(display), depth, TrueColor, &look))
    base::fatal("there is no screen with windows of depth {}", depth);
  Window root = DefaultRootWindow(display);
  XSetWindowAttributes attributes{};
  // A window whose depth differs from the root's needs its own colormap and border pixel, or the
  // server refuses it with BadMatch.
  attributes.colormap = XCreateColormap(display, root, look.visual, AllocNone);
  // Keeps a window manager from placing or sizing the window its own way.
  attributes.override_redirect = True;
  id_ = XCreateWindow(display, root, 0, 0, width, height, 0, depth, InputOutput, look.visual,
                      CWColormap | CWBorderPixel | CWBackPixel | CWOverrideRedirect, &attributes);
  XMapRaised(display, id_);
  XSync(display, False);
}

ScreenWindow::~ScreenWindow() {
  // The window and its colormap go with the connection.
  XCloseDisplay(static_cast<::Display*>(connection_));
}

void ScreenWindow::resize(uint32_t width, uint32_t height) {
  auto* display = static_cast<::Display*>(connection_);
  XResizeWindow(display, id_, width, height);
  XSync(display, False);
}

ScreenWindow::Pixel ScreenWindow::pixel(int x, int y) const {
  auto* display = static_cast<::Display*>(connection_);
  XImage* image = XGetImage(display, id_, x, y, 1, 1, AllPlanes, ZPixmap);
  unsigned long value = XGetPixel(image, 0, 0);
  XDestroyImage(image);
  // Alpha is the top byte, then red, green and blue: 0x80000080 gives {0, 0, 128, 128}.
  auto part = [&](int shift) { return static_cast<uint8_t>(value >> shift); };
  return {part(16), part(8), part(0), part(24)};
}

ScreenWindow::Pixel ScreenWindow::pixel_once_it_is(const Pixel& wanted, int x, int y) const {
  auto deadline = std::chrono::steady_clock::now() + 5s;
  Pixel seen = pixel(x, y);
  while (seen != wanted && std::chrono::steady_clock::now() < deadline) {
    std::this_thread::sleep_for(2ms);
    seen = pixel(x, y);
  }
  // After five seconds this is the last colour seen, so the test's own comparison fails and shows
  // it.
  return seen;
}

}  // namespace platform::gpu
