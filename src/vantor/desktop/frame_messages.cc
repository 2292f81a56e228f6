// The frame of a window that draws its own title bar.
#include <utility>

#include "platform/desktop/keyboard.h"
#include "platform/desktop/monitors.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/window.h"
#include "vantor/desktop/keyboard_input.h"
#include "vantor/desktop/message_place.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_inner.h"

namespace vantor {

using namespace platform;

namespace {

/// The button that is held, which the messages of the frame don't name.
std::optional<MouseButton> held_button() {
  constexpr std::pair<int, MouseButton> buttons[] = {{VK_LBUTTON, MouseButton::Left},
                                                     {VK_RBUTTON, MouseButton::Right},
                                                     {VK_MBUTTON, MouseButton::Middle},
                                                     {VK_XBUTTON1, MouseButton::NavigateBack},
                                                     {VK_XBUTTON2, MouseButton::NavigateForward}};
  for (auto [key, button] : buttons) {
    if (GetKeyState(key) < 0) return button;
  }
  return std::nullopt;
}

bool is_resize_border(LRESULT part) {
  return part >= HTLEFT && part <= HTBOTTOMRIGHT;
}

LRESULT part_of(CaptionHit hit) {
  switch (hit) {
    case CaptionHit::DragArea: return HTCAPTION;
    case CaptionHit::Close: return HTCLOSE;
    case CaptionHit::MaximizeOrRestore: return HTMAXBUTTON;
    case CaptionHit::Minimize: return HTMINBUTTON;
    case CaptionHit::None: break;
  }
  return HTCLIENT;
}

std::optional<MouseButton> button_of(UINT message) {
  switch (message) {
    case WM_NCRBUTTONDOWN:
    case WM_NCRBUTTONUP: return MouseButton::Right;
    case WM_NCMBUTTONDOWN:
    case WM_NCMBUTTONUP: return MouseButton::Middle;
  }
  return MouseButton::Left;
}

}  // namespace

bool WindowInner::draws_own_frame() const {
  bool has_caption_on_demand = caption && !caption->high_contrast.on;
  return !fullscreen && (has_caption_on_demand || (!caption && has_custom_frame));
}

void WindowInner::recalculate_frame() {
  constexpr UINT frame_only = 0x737;  // neither size nor place, order, activation or content
  log_failure(SetWindowPos(hwnd, nullptr, 0, 0, 0, 0, frame_only));
}

void WindowInner::reset_caption() {
  if (caption) caption->clear_hover();
}

void WindowInner::carry_out(CaptionHit button) {
  std::optional<CaptionCommand> command = caption_command(button, IsZoomed(hwnd));
  if (!command) return;
  WPARAM system_command = 0;
  switch (*command) {
    case CaptionCommand::Close: system_command = SC_CLOSE; break;
    case CaptionCommand::Restore: system_command = SC_RESTORE; break;
    case CaptionCommand::Maximize: system_command = SC_MAXIMIZE; break;
    case CaptionCommand::Minimize: system_command = SC_MINIMIZE; break;
  }
  log_failure(PostMessageW(hwnd, WM_SYSCOMMAND, system_command, 0));
}

Answer WindowInner::frame_size(const WindowMessage& message) {
  if (!message.wparam || !draws_own_frame()) return std::nullopt;
  UINT dpi = GetDpiForWindow(hwnd);
  LONG frame =
      GetSystemMetricsForDpi(SM_CXFRAME, dpi) + GetSystemMetricsForDpi(SM_CXPADDEDBORDER, dpi);
  RECT& client = reinterpret_cast<NCCALCSIZE_PARAMS*>(message.lparam)->rgrc[0];
  bool zoomed = IsZoomed(hwnd);
  client.left += frame;
  client.top += zoomed ? frame : 0;
  client.right -= frame;
  client.bottom -= frame;
  if (!zoomed || !taskbar_) return handled;
  // One pixel on which the pointer can call a hidden taskbar.
  switch (*taskbar_) {
    case TaskbarPosition::Left: ++client.left; break;
    case TaskbarPosition::Right: --client.right; break;
    case TaskbarPosition::Top: ++client.top; break;
    case TaskbarPosition::Bottom: --client.bottom; break;
  }
  return handled;
}

Answer WindowInner::hit_test(const WindowMessage& message) {
  if (!caption && !has_custom_frame) return std::nullopt;
  if (fullscreen) return HTCLIENT;
  if (caption && caption->high_contrast.on) return std::nullopt;
  POINT place = place_of(message);
  bool inside = ScreenToClient(hwnd, &place);

  LRESULT border = DefWindowProcW(hwnd, message.id, message.wparam, message.lparam);
  bool on_border = border == HTNOWHERE || is_resize_border(border);
  // Clicks along the window's edge show its title bar. Its band is narrow at the bottom,
  // so that the border takes only half as much there.
  Point inner = logical(place);
  bool keeps_bottom = caption && inner.x >= resize_border &&
                      inner.x < bounds.size.width - resize_border && inner.y >= resize_border &&
                      inner.y < bounds.size.height - resize_border / 2;
  if (on_border && !IsZoomed(hwnd) && !keeps_bottom) return border;
  if (!inside) return HTCLIENT;
  if (caption) {
    return part_of(caption->hit_test(logical(place)));
  }
  std::shared_ptr<WindowCallbacks> now = callbacks;
  return now->on_hit_test_window_control ? part_of(now->on_hit_test_window_control()) : HTCLIENT;
}

Answer WindowInner::frame_mouse_moved(const WindowMessage& message) {
  track_mouse(CaptionState::TrackedArea::NonClient);
  POINT place = place_of(message);
  if (!log_failure(ScreenToClient(hwnd, &place))) return std::nullopt;
  return send_input(PointerMove{logical(place), held_button(), current_modifiers()})
             ? Answer(handled)
             : std::nullopt;
}

Answer WindowInner::frame_pressed(const WindowMessage& message) {
  if (caption) return std::nullopt;
  POINT place = place_of(message);
  if (!log_failure(ScreenToClient(hwnd, &place))) return std::nullopt;
  MouseButton button = *button_of(message.id);
  if (!send_input(press(button, place))) return std::nullopt;
  auto part = static_cast<LRESULT>(message.wparam);
  bool is_button = part == HTCLOSE || part == HTMINBUTTON || part == HTMAXBUTTON;
  if (!is_button || button != MouseButton::Left) return std::nullopt;
  pressed_part_ = part;
  return handled;
}

Answer WindowInner::frame_released(const WindowMessage& message) {
  POINT place = place_of(message);
  if (!log_failure(ScreenToClient(hwnd, &place))) return std::nullopt;
  MouseButton button = *button_of(message.id);
  // A click along the edge shows or hides the title bar, also where a drag would have resized
  // the window or moved it by its strip.
  bool is_on_title_bar =
      caption && caption->is_shown && !is_resize_border(static_cast<LRESULT>(message.wparam));
  if (caption && !is_on_title_bar && button == MouseButton::Left) send_input(press(button, place));
  bool taken =
      send_input(ButtonRelease{button, logical(place), current_modifiers(), clicks_.count});
  LRESULT pressed = std::exchange(pressed_part_, HTNOWHERE);
  if (button != MouseButton::Left || pressed != static_cast<LRESULT>(message.wparam))
    return taken ? Answer(handled) : std::nullopt;
  switch (pressed) {
    case HTMINBUTTON: log_failure(ShowWindowAsync(hwnd, SW_MINIMIZE)); break;
    case HTMAXBUTTON: {
      bool restores = !fullscreen && IsZoomed(hwnd);
      log_failure(ShowWindowAsync(hwnd, restores ? SW_SHOWNORMAL : SW_MAXIMIZE));
      break;
    }
    case HTCLOSE: log_failure(PostMessageW(hwnd, WM_CLOSE, 0, 0)); break;
  }
  return handled;
}

Answer WindowInner::system_command(const WindowMessage& message) {
  switch (message.wparam) {
    case SC_MINIMIZE:
    case SC_MAXIMIZE:
    case SC_RESTORE: reset_caption(); break;
    case SC_KEYMENU:
      if (std::exchange(suppress_key_menu_, false)) return handled;
      break;
  }
  return std::nullopt;
}

}  // namespace vantor
