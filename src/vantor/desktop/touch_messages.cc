// Fingers on a touch screen: one acts as the left button of a mouse.
#include <algorithm>

#include "vantor/desktop/keyboard_input.h"
#include "vantor/desktop/message_place.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_inner.h"

namespace vantor {

using namespace platform;

namespace {

uint16_t finger_of(const WindowMessage& message) {
  return LOWORD(message.wparam);
}

// Pens and mice have pointer messages too, so the kind is asked for; a lookup that fails counts as
// no finger.
bool is_finger(const WindowMessage& message) {
  int type = 0;
  return GetPointerType(finger_of(message), &type) && type == PT_TOUCH;
}

bool is_down(const Touches& touches, uint16_t finger) {
  return std::ranges::find(touches.down, finger) != touches.down.end();
}

bool is_tracked(const Touches& touches, uint16_t finger) {
  return touches.tracked && touches.tracked->finger == finger;
}

}  // namespace

/// A move without a button tells that the press has come to nothing.
void WindowInner::cancel_touch() {
  if (!touches_.tracked) return;
  Point last = touches_.tracked->position;
  // Cleared before the event goes out, so that a call coming back here from a handler finds
  // nothing left to cancel.
  touches_.tracked.reset();
  send_input(PointerMove{last, std::nullopt, current_modifiers()});
}

void WindowInner::forget_touches() {
  touches_.down.clear();
  touches_.is_gesture = false;
  cancel_touch();
}

// Only the first finger down acts as the mouse. A second one cancels its press and makes all that
// follows a gesture until the last finger is gone: with finger 1 down and then 2, the program gets
// a press and a move without a button, but no release.
Answer WindowInner::finger_down(const WindowMessage& message) {
  if (!is_finger(message)) return std::nullopt;
  bool is_first = touches_.down.empty();
  touches_.down.push_back(finger_of(message));
  if (!is_first) {
    touches_.is_gesture = true;
    cancel_touch();
    return handled;
  }
  POINT place = client_place(hwnd, message);
  touches_.tracked = Touches::Tracked{finger_of(message), logical(place)};
  send_input(press(MouseButton::Left, place));
  return handled;
}

Answer WindowInner::finger_moved(const WindowMessage& message) {
  uint16_t finger = finger_of(message);
  // The kind of pointer is checked only on the way down. Here it is enough that the finger is in
  // the list.
  if (!is_down(touches_, finger)) return std::nullopt;
  if (is_tracked(touches_, finger) && !touches_.is_gesture) {
    Point position = logical(client_place(hwnd, message));
    touches_.tracked->position = position;
    send_input(PointerMove{position, MouseButton::Left, current_modifiers()});
  }
  return handled;
}

Answer WindowInner::finger_up(const WindowMessage& message) {
  uint16_t finger = finger_of(message);
  if (!is_down(touches_, finger)) return std::nullopt;
  std::erase(touches_.down, finger);
  // Worked out before the reset below; after it is_tracked would say no, and the release would not
  // be sent.
  bool ends_press = is_tracked(touches_, finger) && !touches_.is_gesture;
  if (is_tracked(touches_, finger)) touches_.tracked.reset();
  if (touches_.down.empty()) touches_.is_gesture = false;
  if (ends_press) {
    Point position = logical(client_place(hwnd, message));
    send_input(ButtonRelease{MouseButton::Left, position, current_modifiers(), clicks_.count});
  }
  return handled;
}

Answer WindowInner::finger_lost(const WindowMessage& message) {
  uint16_t finger = finger_of(message);
  if (!is_down(touches_, finger)) return std::nullopt;
  std::erase(touches_.down, finger);
  if (touches_.down.empty()) touches_.is_gesture = false;
  // Unlike finger_up, this sends no release: a press that was lost ends in a move without a
  // button.
  if (is_tracked(touches_, finger)) cancel_touch();
  return handled;
}

}  // namespace vantor
