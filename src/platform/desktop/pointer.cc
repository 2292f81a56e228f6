/*
 * Turns the X server's mouse, wheel and touch events into window messages in two stages. When an
 * event arrives, pointer_event works out its place and time and queues a function behind the keys.
 * When that function's turn comes, it updates the shared `mouse` state, asks the window which part
 * lies under the pointer, and returns a message or none. So `mouse` lags behind the events that
 * have already arrived. A press on a frame is only noted by press_on_frame; a later move or
 * release carries it out.
 */
#include "platform/desktop/pointer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <optional>

#include "platform/desktop/input_method_events.h"
#include "platform/desktop/keyboard.h"
#include "platform/desktop/keyboard_events.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/pointer_events.h"
#include "platform/desktop/scroll_axes.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

struct MouseState {
  POINT place{};  // when the last message came up
  // MK_ bits of the presses whose turn has come and that no release has ended yet.
  WPARAM buttons = 0;
  HWND capture = nullptr;
  HWND over = nullptr;  // the window that it is over; null outside of ours
  // One request at a time: a new one replaces it, and telling the window empties it.
  std::optional<TRACKMOUSEEVENT> tracked;

  /// A button of the frame that is held down (HTCLOSE and so on).
  LRESULT pressed_part = HTNOWHERE;
  HWND pressed_window = nullptr;
  /// A press on the frame that moves or resizes the window as soon as the mouse moves.
  struct FrameDrag {
    XWindow window = no_xid;
    long direction = 0;
    POINT from{};
    // How many pixels the mouse must go along either axis before the drag begins.
    int distance = 1;
  };
  std::optional<FrameDrag> drag;
  /// It did: the release is no click.
  bool has_dragged = false;
  // Set to 0 after a double click, so that a third quick press counts as a first one.
  DWORD last_frame_press = 0;
  POINT last_frame_place{};
} mouse;

// The messages of one button. Where frame_down is 0, a press on the frame is sent as one in the
// drawing area. `which` goes into the high word of wparam.
struct Button {
  WPARAM held;  // its MK_ bit
  UINT down, up, frame_down, frame_up;
  WORD which = 0;
};
constexpr Button left{MK_LBUTTON, WM_LBUTTONDOWN, WM_LBUTTONUP, WM_NCLBUTTONDOWN, WM_NCLBUTTONUP};
constexpr Button middle{MK_MBUTTON, WM_MBUTTONDOWN, WM_MBUTTONUP, WM_NCMBUTTONDOWN, WM_NCMBUTTONUP};
constexpr Button right{MK_RBUTTON, WM_RBUTTONDOWN, WM_RBUTTONUP, WM_NCRBUTTONDOWN, WM_NCRBUTTONUP};
constexpr Button back{MK_XBUTTON1, WM_XBUTTONDOWN, WM_XBUTTONUP, 0, 0, XBUTTON1};
constexpr Button forward{MK_XBUTTON2, WM_XBUTTONDOWN, WM_XBUTTONUP, 0, 0, XBUTTON2};

/// The X server's numbers; 4 to 7 are the wheel.
const Button* button_of(int number) {
  switch (number) {
    case 1: return &left;
    case 2: return &middle;
    case 3: return &right;
    case 8: return &back;
    case 9: return &forward;
  }
  // Null for the wheel too, which button_event then handles by number.
  return nullptr;
}

WPARAM held_keys() {
  WPARAM held = mouse.buttons;
  if (GetKeyState(VK_SHIFT) < 0) held |= MK_SHIFT;
  if (GetKeyState(VK_CONTROL) < 0) held |= MK_CONTROL;
  return held;
}

LPARAM on_screen(POINT point) {
  return MAKELPARAM(point.x, point.y);
}

// With the mouse captured, the result can be negative: 90, 60 for a window at 100, 80 gives -10,
// -20, so readers must take each half as signed.
LPARAM in_window(const WindowRecord& window, POINT point) {
  return MAKELPARAM(point.x - window.rect.left, point.y - window.rect.top);
}

MSG message_at(DWORD time, HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
  return {window, message, wparam, lparam, time, mouse.place};
}

// ---- Leaving ----

void tell_left() {
  // Callers must have checked that `tracked` is set. It is emptied here, so the window hears
  // nothing more until it asks again.
  TRACKMOUSEEVENT track = *std::exchange(mouse.tracked, std::nullopt);
  PostMessageW(track.hwndTrack, track.dwFlags & TME_NONCLIENT ? WM_NCMOUSELEAVE : WM_MOUSELEAVE, 0,
               0);
}

/// The mouse is now over `part` of `window`: it may have left what somebody watches.
void check_tracking(HWND window, LRESULT part) {
  // During a capture nothing counts as left.
  if (!mouse.tracked || mouse.capture) return;
  bool on_frame = part != HTCLIENT;
  bool watches_frame = mouse.tracked->dwFlags & TME_NONCLIENT;
  // Going from the drawing area to the caption of the same window counts as leaving too, if the
  // request was without TME_NONCLIENT.
  if (mouse.tracked->hwndTrack != window || on_frame != watches_frame) tell_left();
}

// ---- Dragging a frame ----

/// Leaves the mouse to the window manager, if the button is still held: it wouldn't see the
/// release, and the window would stick to the pointer.
void begin_drag(const MouseState::FrameDrag& drag) {
  X11& x = *x11();
  XWindow root, child;
  int root_x, root_y, window_x, window_y;
  unsigned held = 0;
  // Asks the server for the state right now, since the release may already be waiting in the queue
  // where mouse.buttons doesn't show it yet.
  XQueryPointer(x.display, x.root, &root, &child, &root_x, &root_y, &window_x, &window_y, &held);
  if (!(held & Button1Mask)) return;
  // The press holds the mouse for us.
  int master = 0;
  XIGetClientPointer(x.display, no_xid, &master);
  // While our grab lasts, the window manager can't grab the pointer for itself.
  XIUngrabDevice(x.display, master, CurrentTime);
  XUngrabPointer(x.display, CurrentTime);
  // The release will go to the window manager, so no event of ours would clear this.
  mouse.buttons = 0;
  send_to_root(drag.window, x.atoms._NET_WM_MOVERESIZE,
               std::array{long{drag.from.x}, long{drag.from.y}, drag.direction, long{Button1}, 1l});
  XFlush(x.display);
}

void check_drag() {
  if (!mouse.drag) return;
  // The longer of the two axes counts: with a distance of 4, going from 200, 100 to 203, 102 is 3
  // and does nothing yet, while 204, 102 starts the drag.
  int moved = std::max(std::abs(mouse.place.x - mouse.drag->from.x),
                       std::abs(mouse.place.y - mouse.drag->from.y));
  if (moved < mouse.drag->distance) return;
  mouse.has_dragged = true;
  begin_drag(*std::exchange(mouse.drag, std::nullopt));
}

// ---- What an event becomes when its turn comes ----

LRESULT part_at(const WindowRecord& window, POINT point) {
  return call_window(window, WM_NCHITTEST, 0, on_screen(point));
}

std::optional<MSG> moved(HWND handle, POINT point, DWORD time) {
  // Must come first: check_drag measures from this place, and message_at copies it into the
  // message.
  mouse.place = point;
  check_drag();
  WindowRef window = find_window(mouse.capture ? mouse.capture : handle);
  // The window may have gone while the event was waiting.
  if (!window) return std::nullopt;
  // Whoever captured the mouse gets each move as one in its drawing area, without being asked for
  // the part.
  LRESULT part = mouse.capture ? HTCLIENT : part_at(*window, point);
  check_tracking(window->handle, part);
  if (!mouse.capture) {
    call_window(*window, WM_SETCURSOR, reinterpret_cast<WPARAM>(window->handle),
                MAKELPARAM(static_cast<LONG>(part), static_cast<LONG>(WM_MOUSEMOVE)));
  }
  if (part != HTCLIENT) {
    return message_at(time, window->handle, WM_NCMOUSEMOVE, static_cast<WPARAM>(part),
                      on_screen(point));
  }
  return message_at(time, window->handle, WM_MOUSEMOVE, held_keys(), in_window(*window, point));
}

/// The release that ends a press on a button of the frame.
void release_on_frame(const WindowRecord& window, POINT point) {
  LRESULT pressed = std::exchange(mouse.pressed_part, HTNOWHERE);
  // Sliding off the button before letting go cancels the press.
  if (mouse.pressed_window != window.handle || part_at(window, point) != pressed) return;
  // press_on_frame notes only the close, minimise and maximise buttons, so what is left here is
  // the maximise button, which restores a maximised window.
  WPARAM command = pressed == HTCLOSE       ? SC_CLOSE
                   : pressed == HTMINBUTTON ? SC_MINIMIZE
                   : window.zoomed          ? SC_RESTORE
                                            : SC_MAXIMIZE;
  PostMessageW(window.handle, WM_SYSCOMMAND, command, on_screen(point));
}

/// The second of two quick presses at one place.
bool is_second_press(POINT point, DWORD time) {
  int distance = GetSystemMetrics(SM_CXDOUBLECLK);
  // The exchange notes this press whatever the outcome. With a limit of 500 ms, presses at 1000
  // and 1300 make a pair; the time is then 0, so one at 1500 is 1500 away and starts anew.
  bool second = time - std::exchange(mouse.last_frame_press, time) < GetDoubleClickTime() &&
                std::abs(point.x - mouse.last_frame_place.x) <= distance &&
                std::abs(point.y - mouse.last_frame_place.y) <= distance;
  mouse.last_frame_place = point;
  if (second) mouse.last_frame_press = 0;
  return second;
}

std::optional<MSG> pressed_or_released(HWND handle, const Button& button, bool down, POINT point,
                                       DWORD time) {
  mouse.place = point;
  // Done before any return, so the state stays right even when no message results. A press
  // therefore includes its own bit, and a release doesn't.
  mouse.buttons = down ? mouse.buttons | button.held : mouse.buttons & ~button.held;
  mouse.drag.reset();
  // A press clears the flag too: the release after a drag may have gone to the window manager, and
  // the flag would otherwise swallow the release of the next click.
  if (std::exchange(mouse.has_dragged, false) && !down) return std::nullopt;
  WindowRef window = find_window(mouse.capture ? mouse.capture : handle);
  if (!window) return std::nullopt;
  if (!down && button.held == MK_LBUTTON && mouse.pressed_part != HTNOWHERE) {
    release_on_frame(*window, point);
    return std::nullopt;
  }
  LRESULT part = mouse.capture ? HTCLIENT : part_at(*window, point);
  if (part != HTCLIENT && button.frame_down) {
    UINT message = down ? button.frame_down : button.frame_up;
    if (message == WM_NCLBUTTONDOWN && is_second_press(point, time)) message = WM_NCLBUTTONDBLCLK;
    return message_at(time, window->handle, message, static_cast<WPARAM>(part), on_screen(point));
  }
  return message_at(time, window->handle, down ? button.down : button.up,
                    held_keys() | WPARAM{button.which} << 16, in_window(*window, point));
}

/// A move whose turn hasn't come takes up those that follow, until something else happens.
struct Move {
  HWND window;
  POINT point;
  DWORD time;
};
std::shared_ptr<Move> waiting_move;

void add_move(const Move& move) {
  // The queued function shares this Move, so overwriting it changes what will be sent: moves to
  // 10, 20 and 30 during the wait give one message, at 30.
  if (waiting_move && waiting_move->window == move.window) {
    *waiting_move = move;
    return;
  }
  waiting_move = std::make_shared<Move>(move);
  add_behind_keys([move = waiting_move] {
    // A newer move may be the waiting one by now; that one must stay.
    if (waiting_move == move) waiting_move = nullptr;
    return moved(move->window, move->point, move->time);
  });
}

std::optional<MSG> scrolled(HWND handle, UINT message, int amount, POINT point, DWORD time) {
  WindowRef window = find_window(mouse.capture ? mouse.capture : handle);
  if (!window) return std::nullopt;
  // Cut to 16 bits so that the sign doesn't spread above the high word: -120 becomes 0xFF88.
  WPARAM high = static_cast<WORD>(static_cast<int16_t>(amount));
  // Wheel messages carry the place on the screen, unlike those of the buttons.
  return message_at(time, window->handle, message, held_keys() | high << 16, on_screen(point));
}

void scroll(HWND window, const ScrollSteps& steps, POINT point, DWORD time) {
  waiting_move = nullptr;
  auto add = [&](UINT message, int amount) {
    if (amount == 0) return;
    add_behind_keys([=] { return scrolled(window, message, amount, point, time); });
  };
  add(WM_MOUSEWHEEL, steps.vertical);
  add(WM_MOUSEHWHEEL, steps.horizontal);
}

// ---- Events ----

void touched(int type, const XIDeviceEvent& event, HWND window, POINT point, DWORD time) {
  UINT message = type == XI_TouchBegin    ? WM_POINTERDOWN
                 : type == XI_TouchUpdate ? WM_POINTERUPDATE
                                          : WM_POINTERUP;
  auto finger = static_cast<WORD>(event.detail);
  // The finger's place is in lparam; the message's own point stays where the mouse last was.
  add_behind_keys([=] { return message_at(time, window, message, finger, on_screen(point)); });
}

void button_event(const XIDeviceEvent& event, HWND window, POINT point, DWORD time) {
  bool down = event.evtype == XI_ButtonPress;
  if (const Button* button = button_of(event.detail)) {
    // Later moves must queue behind this button. If they still changed the earlier move, the
    // window would hear of a place the mouse reached only after the press.
    waiting_move = nullptr;
    add_behind_keys([=] { return pressed_or_released(window, *button, down, point, time); });
    return;
  }
  // Devices that tell finer steps send these presses only for old programs.
  if (!down || (event.flags & XIPointerEmulated)) return;
  // Each notch comes as a press and a release; only the press counts, or every notch would scroll
  // twice.
  switch (event.detail) {
    case 4: return scroll(window, {.vertical = WHEEL_DELTA}, point, time);
    case 5: return scroll(window, {.vertical = -WHEEL_DELTA}, point, time);
    case 6: return scroll(window, {.horizontal = -WHEEL_DELTA}, point, time);
    case 7: return scroll(window, {.horizontal = WHEEL_DELTA}, point, time);
  }
}

/// A release can be lost, as when the desktop took the mouse away in between.
void check_buttons(const XIDeviceEvent& event) {
  bool any_held = false;
  for (int number : {1, 2, 3, 8, 9}) {
    // One bit for each button: 8 and 9 lie in the second byte, which a short mask may not have.
    any_held |= number / 8 < event.buttons.mask_len && XIMaskIsSet(event.buttons.mask, number);
  }
  if (any_held) return;
  // Queued, so that releases still waiting take effect first.
  add_behind_keys(without_message([] {
    mouse.buttons = 0;
    mouse.pressed_part = HTNOWHERE;
    mouse.drag.reset();
    if (mouse.capture) ReleaseCapture();
  }));
}

void entered_or_left(const XIEnterEvent& event) {
  waiting_move = nullptr;
  bool is_inside = event.evtype == XI_Enter;
  // The axes may have moved on over other windows; the first step here must not include that.
  if (is_inside) read_scroll_positions();
  WindowRef window = find_native(event.event);
  add_behind_keys(without_message([=, handle = window ? window->handle : nullptr] {
    mouse.over = is_inside ? handle : nullptr;
    // During a capture this waits for ReleaseCapture.
    if (!mouse.over && mouse.tracked && !mouse.capture) tell_left();
  }));
}

}  // namespace

WPARAM held_mouse_buttons() {
  return mouse.buttons;
}

void pointer_event(int type, void* data) {
  if (type == XI_Enter || type == XI_Leave)
    return entered_or_left(*static_cast<const XIEnterEvent*>(data));
  const auto& event = *static_cast<const XIDeviceEvent*>(data);
  WindowRef window = find_native(event.event);
  if (!window) return;
  HWND handle = window->handle;
  // Rounds down also left of or above 0: -0.5 becomes -1, where a plain cast would give 0.
  POINT point{static_cast<LONG>(std::floor(event.root_x)),
              static_cast<LONG>(std::floor(event.root_y))};
  DWORD time = message_time(event.time, event.serial);
  modifiers_seen(static_cast<unsigned>(event.mods.effective));
  switch (type) {
    case XI_Motion: {
      ScrollSteps steps = scroll_steps(event);
      // Scrolling ends the waiting move, so the move added below queues behind it.
      if (steps.vertical || steps.horizontal) scroll(handle, steps, point, time);
      if (mouse.buttons) check_buttons(event);
      add_move({handle, point, time});
      break;
    }
    case XI_ButtonPress:
    case XI_ButtonRelease:
      // Presses, releases and touches are noted as input; mere motion isn't.
      x11()->last_input = event.time;
      button_event(event, handle, point, time);
      break;
    default: x11()->last_input = event.time; touched(type, event, handle, point, time);
  }
}

// ---- Frames ----

void press_on_frame(HWND handle, LRESULT part, POINT point) {
  WindowRef window = find_window(handle);
  if (!window || !window->native) return;
  if (part == HTCLOSE || part == HTMINBUTTON || part == HTMAXBUTTON) {
    mouse.pressed_part = part;
    mouse.pressed_window = handle;
    return;
  }
  // The window manager's numbers of the sides and corners, clockwise from the top left; 8 moves.
  constexpr std::pair<LRESULT, long> directions[] = {
      {HTTOPLEFT, 0}, {HTTOP, 1},        {HTTOPRIGHT, 2}, {HTRIGHT, 3},  {HTBOTTOMRIGHT, 4},
      {HTBOTTOM, 5},  {HTBOTTOMLEFT, 6}, {HTLEFT, 7},     {HTCAPTION, 8}};
  // A part that isn't in the table starts nothing.
  for (auto [place, direction] : directions) {
    if (place == part)
      mouse.drag = {window->native, direction, point,
                    part == HTCAPTION ? GetSystemMetrics(SM_CXDRAG) : 1};
  }
}

// ---- Calls ----

BOOL GetCursorPos(POINT* point) {
  if (!x11()) return false;
  XWindow root, child;
  int x, y;
  unsigned buttons;
  return XQueryPointer(x11()->display, x11()->root, &root, &child, &point->x, &point->y, &x, &y,
                       &buttons);
}

HWND WindowFromPoint(POINT point) {
  // Knows only the window under the mouse: a point in another of our windows gives null.
  WindowRef over = find_window(mouse.over);
  if (over && contains(over->rect, point)) return mouse.over;
  return nullptr;
}

HWND SetCapture(HWND window) {
  HWND before = std::exchange(mouse.capture, window);
  // The loser is told later, not within this call, and not at all if it captures again or is gone.
  if (WindowRef lost = find_window(before); lost && before != window)
    tell_later(*lost, WM_CAPTURECHANGED, 0, reinterpret_cast<LPARAM>(window));
  return before;
}

BOOL ReleaseCapture() {
  SetCapture(nullptr);
  // Makes up for the leaving that entered_or_left held back during the capture.
  if (!mouse.over && mouse.tracked) tell_left();
  return true;
}

HWND GetCapture() {
  return mouse.capture;
}

BOOL TrackMouseEvent(TRACKMOUSEEVENT* track) {
  mouse.tracked = *track;
  return true;
}

BOOL GetGUIThreadInfo(DWORD, GUITHREADINFO* info) {
  info->hwndCapture = mouse.capture;
  return true;
}

// The mouse sends no WM_POINTER messages here, only fingers do.
BOOL GetPointerType(DWORD, int* type) {
  *type = PT_TOUCH;
  return true;
}

}  // namespace platform
