// The mouse: moves, presses, the wheel and the pointer's shape.
#include <cstdlib>

#include "platform/desktop/keyboard.h"
#include "platform/desktop/window.h"
#include "vantor/desktop/keyboard_input.h"
#include "vantor/desktop/message_place.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_inner.h"

namespace vantor {

using namespace platform;
using TrackedArea = CaptionState::TrackedArea;

namespace {

/// On Windows a finger also comes as a mouse, whose messages carry this mark. On X11 none do.
bool is_from_touch() {
  return (static_cast<DWORD>(GetMessageExtraInfo()) & ~0x7Fu) == 0xFF515780;
}

/// None for buttons that nobody knows.
std::optional<MouseButton> button_of(const WindowMessage& message) {
  switch (message.id) {
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP: return MouseButton::Left;
    case WM_RBUTTONDOWN:
    case WM_RBUTTONUP: return MouseButton::Right;
    case WM_MBUTTONDOWN:
    case WM_MBUTTONUP: return MouseButton::Middle;
  }
  switch (HIWORD(message.wparam)) {
    case XBUTTON1: return MouseButton::NavigateBack;
    case XBUTTON2: return MouseButton::NavigateForward;
  }
  return std::nullopt;
}

std::optional<MouseButton> held_button(WPARAM held) {
  constexpr std::pair<WPARAM, MouseButton> buttons[] = {
      {MK_LBUTTON, MouseButton::Left},
      {MK_RBUTTON, MouseButton::Right},
      {MK_MBUTTON, MouseButton::Middle},
      {MK_XBUTTON1, MouseButton::NavigateBack},
      {MK_XBUTTON2, MouseButton::NavigateForward}};
  for (auto [bit, button] : buttons) {
    if (held & bit) return button;
  }
  return std::nullopt;
}

float notches(const WindowMessage& message) {
  return static_cast<float>(static_cast<int16_t>(HIWORD(message.wparam))) / WHEEL_DELTA;
}

}  // namespace

size_t ClickSeries::press(MouseButton pressed, POINT at, Instant now) {
  bool goes_on = button == pressed && now - time < limits.time &&
                 std::abs(at.x - place.x) <= limits.width &&
                 std::abs(at.y - place.y) <= limits.height;
  count = goes_on ? count + 1 : 1;
  button = pressed;
  time = now;
  place = at;
  return count;
}

ButtonPress WindowInner::press(MouseButton button, POINT client) {
  size_t count = clicks_.press(button, client, platform->dispatcher->now());
  return {button, logical(client), current_modifiers(), count};
}

Answer WindowInner::mouse_down(const WindowMessage& message) {
  if (is_from_touch()) return handled;
  std::optional<MouseButton> button = button_of(message);
  if (!button) return propagated;
  SetCapture(hwnd);
  return send_input(press(*button, place_of(message))) ? handled : propagated;
}

Answer WindowInner::mouse_up(const WindowMessage& message) {
  bool captured = GetCapture() == hwnd;
  if (is_from_touch() && !captured) return handled;
  std::optional<MouseButton> button = button_of(message);
  if (!button) return propagated;
  // This ends a press that the title bar took.
  if (caption && *button == MouseButton::Left && !captured) return handled;
  log_failure(ReleaseCapture());
  ButtonRelease release{*button, logical(place_of(message)), current_modifiers(), clicks_.count};
  return send_input(release) ? handled : propagated;
}

Answer WindowInner::mouse_moved(const WindowMessage& message) {
  if (is_from_touch() && GetCapture() != hwnd) return handled;
  track_mouse(TrackedArea::Client);
  PointerMove move{logical(place_of(message)), held_button(message.wparam), current_modifiers()};
  return send_input(move) ? handled : propagated;
}

// ---- Entering and leaving ----

void WindowInner::track_mouse(TrackedArea area) {
  bool changed = caption && std::exchange(caption->tracked_area, area) != area;
  if (!hovered_ || changed) {
    TRACKMOUSEEVENT track{
        .dwFlags = TME_LEAVE | (area == TrackedArea::NonClient ? TME_NONCLIENT : 0),
        .hwndTrack = hwnd};
    log_failure(TrackMouseEvent(&track));
  }
  if (std::exchange(hovered_, true)) return;
  if (auto now = callbacks; now->on_hover_status_change) now->on_hover_status_change(true);
}

Answer WindowInner::mouse_left(const WindowMessage& message) {
  TrackedArea left = message.id == WM_NCMOUSELEAVE ? TrackedArea::NonClient : TrackedArea::Client;
  if (caption && caption->tracked_area != TrackedArea::Unknown) {
    if (caption->tracked_area != left) return std::nullopt;
    POINT place;
    if (log_failure(GetCursorPos(&place)) && WindowFromPoint(place) == hwnd) {
      // The pointer only went from the title bar to the rest, or back.
      track_mouse(left == TrackedArea::Client ? TrackedArea::NonClient : TrackedArea::Client);
      return handled;
    }
    caption->tracked_area = TrackedArea::Unknown;
  }
  hovered_ = false;
  if (auto now = callbacks; now->on_hover_status_change) now->on_hover_status_change(false);
  return handled;
}

// ---- The wheel ----

Answer WindowInner::wheel(const WindowMessage& message) {
  Modifiers modifiers = current_modifiers();
  Point lines;
  if (modifiers.shift) {
    lines.x = notches(message) * static_cast<float>(wheel_.characters);
  } else {
    lines.y = notches(message) * static_cast<float>(wheel_.lines);
  }
  WheelScroll scroll{
      logical(client_place(hwnd, message)), {ScrollDelta::Unit::Lines, lines}, modifiers};
  return send_input(scroll) ? handled : propagated;
}

Answer WindowInner::horizontal_wheel(const WindowMessage& message) {
  Point lines{-notches(message) * static_cast<float>(wheel_.characters), 0};
  WheelScroll scroll{
      logical(client_place(hwnd, message)), {ScrollDelta::Unit::Lines, lines}, current_modifiers()};
  return send_input(scroll) ? handled : propagated;
}

// ---- The pointer's shape ----

Answer WindowInner::set_cursor(const WindowMessage& message) {
  LRESULT part = GET_X_LPARAM(message.lparam);
  if (part >= HTLEFT && part <= HTBOTTOMRIGHT) return std::nullopt;
  SetCursor(platform->cursor);
  return true;
}

Answer WindowInner::cursor_changed(const WindowMessage&) {
  if (hovered_) SetCursor(platform->cursor);
  return handled;
}

}  // namespace vantor
