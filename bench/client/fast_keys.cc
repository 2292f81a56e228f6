/*
 * Sends synthetic key presses and clicks to the X server through the XTest extension, over one
 * connection that the constructor opens and the destructor closes. A press and its release are
 * queued together and flushed, without waiting for anyone to act on them. Letters are turned into
 * key symbols by their character code, which holds for Latin-1, and from there into key codes of
 * the current keyboard layout.
 */
#include "bench/client/fast_keys.h"

#include <X11/Xlib.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

#include "base/fatal.h"

namespace bench {

struct FastKeys::Connection {
  Display* display = XOpenDisplay(nullptr);
};

FastKeys::FastKeys() : connection_(std::make_unique<Connection>()) {
  if (!connection_->display) base::fatal("no display");
}

FastKeys::~FastKeys() {
  XCloseDisplay(connection_->display);
}

static void press_key(Display* display, KeySym symbol) {
  const KeyCode key = XKeysymToKeycode(display, symbol);
  XTestFakeKeyEvent(display, key, True, CurrentTime);
  XTestFakeKeyEvent(display, key, False, CurrentTime);
  XFlush(display);
}

void FastKeys::press(char letter) {
  press_key(connection_->display, static_cast<KeySym>(letter));
}

void FastKeys::press_return() {
  press_key(connection_->display, XK_Return);
}

void FastKeys::press_control_tab() {
  Display* display = connection_->display;
  const KeyCode control = XKeysymToKeycode(display, XK_Control_L);
  const KeyCode tab = XKeysymToKeycode(display, XK_Tab);
  XTestFakeKeyEvent(display, control, True, CurrentTime);
  XTestFakeKeyEvent(display, tab, True, CurrentTime);
  XTestFakeKeyEvent(display, tab, False, CurrentTime);
  XTestFakeKeyEvent(display, control, False, CurrentTime);
  XFlush(display);
}

void FastKeys::press_with_control(char letter) {
  Display* display = connection_->display;
  KeyCode control = XKeysymToKeycode(display, XK_Control_L);
  XTestFakeKeyEvent(display, control, True, CurrentTime);
  press(letter);
  XTestFakeKeyEvent(display, control, False, CurrentTime);
  XFlush(display);
}

void FastKeys::click(int x, int y) {
  Display* display = connection_->display;
  XTestFakeMotionEvent(display, -1, x, y, CurrentTime);
  XTestFakeButtonEvent(display, 1, True, CurrentTime);
  XTestFakeButtonEvent(display, 1, False, CurrentTime);
  // Unlike a flush, this waits until the server has processed the click.
  XSync(display, False);
}

}  // namespace bench
