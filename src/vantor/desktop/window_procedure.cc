/*
 * Receives the system's messages for a window and routes them to the object behind it. WM_NCCREATE
 * builds the renderer and the object, and leaves a heap-allocated weak pointer in the window's
 * user data. Later messages lock that pointer and go through `handle`, which does the work that
 * cuts across messages and then looks up a handler in the table. Whatever gets no answer goes to
 * DefWindowProcW. WM_NCDESTROY frees the weak pointer after its own handling, so the link lasts as
 * long as the system's window.
 */
#include "vantor/desktop/window_procedure.h"

#include <algorithm>

#include "platform/desktop/keyboard.h"
#include "platform/desktop/monitors.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_call.h"
#include "vantor/platform/frame_pacing.h"
#include "vantor/platform/key_present.h"

namespace vantor {

using namespace platform;

// Pairs a message with its handler. The search stops at the first match, so a second entry for the
// same message would never be reached. The handler gets the whole message, id included, which lets
// one serve several entries.
struct WindowInner::Entry {
  UINT message;
  Answer (WindowInner::*handler)(const WindowMessage&);
};

// The messages that are asked about most come first.
const WindowInner::Entry WindowInner::entries[] = {
    {WM_MOUSEMOVE, &WindowInner::mouse_moved},
    {WM_NCHITTEST, &WindowInner::hit_test},
    {WM_SETCURSOR, &WindowInner::set_cursor},
    {WM_PAINT, &WindowInner::paint},
    {WM_KEYDOWN, &WindowInner::key_down},
    {WM_CHAR, &WindowInner::character},
    {WM_KEYUP, &WindowInner::key_up},

    {WM_CREATE, &WindowInner::created},
    {WM_DESTROY, &WindowInner::destroyed},
    {WM_CLOSE, &WindowInner::close_requested},
    {force_paint_message, &WindowInner::paint_forced},
    {WM_TIMER, &WindowInner::timer},
    {WM_SHOWWINDOW, &WindowInner::shown},
    {WM_MOVE, &WindowInner::moved},
    {WM_SIZE, &WindowInner::sized},
    {WM_DPICHANGED, &WindowInner::dpi_changed},
    {WM_GETMINMAXINFO, &WindowInner::min_max_info},
    {WM_DISPLAYCHANGE, &WindowInner::displays_changed},
    {WM_ACTIVATE, &WindowInner::activated},
    {WM_ENTERMENULOOP, &WindowInner::modal_loop_began},
    {WM_ENTERSIZEMOVE, &WindowInner::modal_loop_began},
    {WM_EXITMENULOOP, &WindowInner::modal_loop_ended},
    {WM_EXITSIZEMOVE, &WindowInner::modal_loop_ended},

    {WM_SYSKEYDOWN, &WindowInner::system_key_down},
    {WM_SYSKEYUP, &WindowInner::system_key_up},
    {WM_DEADCHAR, &WindowInner::dead_character},
    {WM_INPUTLANGCHANGE, &WindowInner::keyboard_layout_changed},
    {WM_IME_STARTCOMPOSITION, &WindowInner::composition_started},
    {WM_IME_COMPOSITION, &WindowInner::composition_changed},

    {WM_LBUTTONDOWN, &WindowInner::mouse_down},
    {WM_RBUTTONDOWN, &WindowInner::mouse_down},
    {WM_MBUTTONDOWN, &WindowInner::mouse_down},
    {WM_XBUTTONDOWN, &WindowInner::mouse_down},
    {WM_LBUTTONUP, &WindowInner::mouse_up},
    {WM_RBUTTONUP, &WindowInner::mouse_up},
    {WM_MBUTTONUP, &WindowInner::mouse_up},
    {WM_XBUTTONUP, &WindowInner::mouse_up},
    {WM_MOUSEWHEEL, &WindowInner::wheel},
    {WM_MOUSEHWHEEL, &WindowInner::horizontal_wheel},
    {WM_MOUSELEAVE, &WindowInner::mouse_left},
    {WM_NCMOUSELEAVE, &WindowInner::mouse_left},
    {set_cursor_message, &WindowInner::cursor_changed},
    {WM_POINTERDOWN, &WindowInner::finger_down},
    {WM_POINTERUPDATE, &WindowInner::finger_moved},
    {WM_POINTERUP, &WindowInner::finger_up},
    {WM_POINTERCAPTURECHANGED, &WindowInner::finger_lost},

    {WM_NCCALCSIZE, &WindowInner::frame_size},
    {WM_NCMOUSEMOVE, &WindowInner::frame_mouse_moved},
    {WM_NCLBUTTONDOWN, &WindowInner::frame_pressed},
    {WM_NCLBUTTONDBLCLK, &WindowInner::frame_pressed},
    {WM_NCRBUTTONDOWN, &WindowInner::frame_pressed},
    {WM_NCMBUTTONDOWN, &WindowInner::frame_pressed},
    {WM_NCLBUTTONUP, &WindowInner::frame_released},
    {WM_NCRBUTTONUP, &WindowInner::frame_released},
    {WM_NCMBUTTONUP, &WindowInner::frame_released},
    {WM_SYSCOMMAND, &WindowInner::system_command},

    {WM_SETTINGCHANGE, &WindowInner::settings_changed},
    {WM_SYSCOLORCHANGE, &WindowInner::colors_changed},
    {WM_THEMECHANGED, &WindowInner::colors_changed},
    {WM_POWERBROADCAST, &WindowInner::power_changed},
    {WM_WTSSESSION_CHANGE, &WindowInner::session_changed},
    {WM_DWMCOMPOSITIONCHANGED, &WindowInner::composition_switched},
    {WM_DWMCOLORIZATIONCOLORCHANGED, &WindowInner::composition_switched},
    {request_refresh_message, &WindowInner::refresh_requested},
    {refresh_glass_message, &WindowInner::refresh_glass},
    {devices_replaced_message, &WindowInner::devices_replaced},
};

namespace {

/// How long a key message has waited; none where that can't be told.
std::optional<uint32_t> queued_ms() {
  // Unsigned subtraction stays right when the tick count wraps: sent at 0xFFFFFFF0 and read at
  // 0x10 gives 32 ms. A time stamp ahead of the clock becomes a huge age and is turned down by the
  // limit, as is anything from 2000 ms on.
  auto sent = static_cast<DWORD>(GetMessageTime());
  DWORD age = GetTickCount() - sent;
  return sent && age < 2000 ? std::optional(age) : std::nullopt;
}

/// The link from the system's window to ours.
using Cell = std::weak_ptr<WindowInner>;

// Null before WM_NCCREATE has stored the link and after WM_NCDESTROY has cleared it.
Cell* cell_of(HWND hwnd) {
  return reinterpret_cast<Cell*>(GetWindowLongPtrW(hwnd, GWLP_USERDATA));
}

// The creation parameter must point to a `WindowCreation` that outlives this call, since the
// result is written back into it.
LRESULT create(HWND hwnd, LPARAM lparam) {
  auto& request = *reinterpret_cast<CREATESTRUCTW*>(lparam);
  auto& creation = *static_cast<WindowCreation*>(request.lpCreateParams);
  auto renderer = create_window_renderer(
      creation.platform->devices,
      {.window = native_window(hwnd),
       // No compositor lets a window's glass through: the picture is opaque from the start.
       .disable_composition = true,
       .glass = creation.options.background == WindowBackground::QuietGlass});
  // Answering 0 to WM_NCCREATE makes the system give up the window, and the creator finds the
  // reason in `creation.window`. No link is stored yet, so a later WM_NCDESTROY deletes null,
  // which does nothing.
  if (!renderer) {
    creation.window = std::unexpected(std::move(renderer).error());
    return false;
  }
  auto window =
      std::make_shared<WindowInner>(creation.platform, hwnd, creation.id, creation.options);
  window->renderer = std::move(*renderer);
  window->sprite_atlas = window->renderer->sprite_atlas();
  // `window_procedure` owns this allocation and deletes it at WM_NCDESTROY. Being weak, it doesn't
  // keep the object alive: the creator has to hold on to `creation.window`, or later messages get
  // the default treatment.
  SetWindowLongPtrW(hwnd, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(new Cell(window)));
  creation.window = std::move(window);
  // The default handling still has to run, because it sets up the window's title, and its answer
  // lets creation go on.
  return DefWindowProcW(hwnd, WM_NCCREATE, 0, lparam);
}

}  // namespace

std::shared_ptr<WindowInner> window_behind(HWND hwnd) {
  Cell* cell = cell_of(hwnd);
  return cell ? cell->lock() : nullptr;
}

LRESULT window_procedure(HWND hwnd, UINT id, WPARAM wparam, LPARAM lparam) {
  if (id == WM_NCCREATE) return create(hwnd, lparam);
  // This strong reference lasts for the whole message, so a callback that drops the last other
  // owner can't destroy the object while its handler runs.
  std::shared_ptr<WindowInner> window = window_behind(hwnd);
  Answer answer;
  if (window) answer = window->handle({id, wparam, lparam});
  // An answer that holds 0 is still an answer; just an empty one reaches the default procedure.
  LRESULT result = answer ? *answer : DefWindowProcW(hwnd, id, wparam, lparam);
  // This is the last message of a window. Zeroing the user data after the delete makes any further
  // lookup find null instead of a dangling pointer.
  if (id == WM_NCDESTROY) {
    delete cell_of(hwnd);
    SetWindowLongPtrW(hwnd, GWLP_USERDATA, 0);
  }
  return result;
}

Answer WindowInner::handle(const WindowMessage& message) {
  // Painting doesn't count as activity, so frames alone can't keep the flag set.
  if (message.id != WM_PAINT) frame_pacing.activity = true;

  bool is_key = message.id == WM_KEYDOWN || message.id == WM_SYSKEYDOWN;
  // Noted before the handler runs, so that its own time isn't counted as waiting.
  if (is_key && key_present::is_enabled()) key_present::note_key_message(queued_ms());
  if (message.id == WM_CHAR) key_present::note_char_message();

  // These cases come on top of the table: the loop exits also have entries there, while
  // WM_CANCELMODE and WM_CAPTURECHANGED have none and go on to the default procedure.
  switch (message.id) {
    case WM_CANCELMODE:
    case WM_EXITMENULOOP:
    case WM_CAPTURECHANGED:
    case WM_EXITSIZEMOVE: check_held_deactivation(); break;
  }
  // The high word tells whether the window is minimised, so the low one is compared alone:
  // 0x00010000 still means inactive.
  bool leaves = message.id == WM_ACTIVATE && LOWORD(message.wparam) == WA_INACTIVE;
  if (leaves || message.id == WM_CANCELMODE || message.id == WM_ENTERMENULOOP ||
      message.id == WM_ENTERSIZEMOVE) {
    // Done before the handler is called, so that it finds no finger still tracked from before the
    // interruption.
    forget_touches();
  }

  auto entry = std::ranges::find(entries, message.id, &Entry::message);
  Answer answer = entry == std::end(entries) ? std::nullopt : (this->*entry->handler)(message);
  if (message.id == WM_CHAR) key_present::clear_key_stamp();
  // Runs for messages without an entry too, and ahead of the default procedure, which is called
  // after this returns.
  if (platform->message_handled) platform->message_handled(message.id);
  return answer;
}

}  // namespace vantor
