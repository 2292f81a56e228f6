// Which window has the keyboard.
#include <array>
#include <utility>

#include "platform/desktop/input_method_events.h"
#include "platform/desktop/native_window.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/placement_events.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

// Written by focus_changed only: asking for the focus doesn't change it yet.
HWND active = nullptr;

bool ask_for_focus(HWND handle) {
  WindowRef window = find_window(handle);
  if (!window || !window->native) return false;
  // Nothing is asked for here, and that counts as success. X would refuse the focus to a window
  // that can't be seen.
  if (!window->visible || active == handle) return true;
  X11& x = *x11();
  if (has_window_manager()) {
    // As from a program that the user is working with (1).
    send_to_root(
        window->native, x.atoms._NET_ACTIVE_WINDOW,
        std::array{1l, static_cast<long>(x.last_input), static_cast<long>(native_window(active))});
  } else if (!window->iconic) {
    // No window manager decides in this case, so the window is raised and given the focus
    // directly.
    XRaiseWindow(x.display, window->native);
    XSetInputFocus(x.display, window->native, RevertToPointerRoot, CurrentTime);
  }
  return true;
}

}  // namespace

HWND GetActiveWindow() {
  return active;
}
HWND GetForegroundWindow() {
  return active;
}

BOOL SetActiveWindow(HWND window) {
  return ask_for_focus(window);
}
BOOL SetFocus(HWND window) {
  return ask_for_focus(window);
}
BOOL SetForegroundWindow(HWND window) {
  if (!ask_for_focus(window)) return false;
  // Unlike the two functions above, this one also raises the window, unless it has the keyboard
  // already.
  if (active != window) XRaiseWindow(x11()->display, native_window(window));
  return true;
}

void focus_changed(HWND window) {
  // Replaced before anybody is told, so GetActiveWindow already gives the new window when the
  // messages arrive.
  HWND before = std::exchange(active, window);
  if (before == window) return;
  // Each side is told about the other one, and a side that find_window doesn't know is passed
  // over.
  if (WindowRef lost = find_window(before)) {
    set_input_context_focus(lost->native, false);
    tell_later(*lost, WM_ACTIVATE, WA_INACTIVE, reinterpret_cast<LPARAM>(window));
  }
  if (WindowRef gained = find_window(window)) {
    set_input_context_focus(gained->native, true);
    tell_later(*gained, WM_ACTIVATE, WA_ACTIVE, reinterpret_cast<LPARAM>(before));
  }
}

}  // namespace platform
