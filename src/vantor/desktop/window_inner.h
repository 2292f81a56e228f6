// The inside of a window: what the system's messages do to it, and what it keeps
// between them. The window procedure and the framework's `PlatformWindow` share it;
// main thread only.
//
// Nothing here is locked while a callback runs, and callbacks may come back here:
// handlers read what they need first and touch the window again after the call only
// where that is still right.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "platform/desktop/placement.h"
#include "platform/desktop/pointer.h"
#include "vantor/desktop/platform_parts.h"
#include "vantor/desktop/quiet_glass.h"
#include "vantor/desktop/system_settings.h"
#include "vantor/platform/window.h"
#include "vantor/render/window_renderer.h"

namespace vantor {

struct WindowMessage {
  platform::UINT id = 0;
  platform::WPARAM wparam = 0;
  platform::LPARAM lparam = 0;
};

/// What the procedure returns to the system; none leaves the message to it.
using Answer = std::optional<platform::LRESULT>;
inline constexpr platform::LRESULT handled = 0;
/// The answer to a message of keys or the pointer that nobody took.
inline constexpr platform::LRESULT propagated = 1;

/// Counts presses that follow each other at one place.
struct ClickSeries {
  DoubleClick limits;
  std::optional<MouseButton> button;
  Instant time;
  platform::POINT place{};
  size_t count = 0;

  size_t press(MouseButton button, platform::POINT place, Instant now);
};

/// One finger acts as the mouse; a second one ends that until all are lifted.
struct Touches {
  struct Tracked {
    uint16_t finger = 0;
    Point position;
  };
  std::vector<uint16_t> down;
  std::optional<Tracked> tracked;
  bool is_gesture = false;
};

class WindowInner : public std::enable_shared_from_this<WindowInner> {
 public:
  WindowInner(std::shared_ptr<PlatformParts> platform, platform::HWND hwnd, WindowId id,
              const WindowOptions& options);

  /// Handles all messages of the window but the first, which makes this object.
  Answer handle(const WindowMessage& message);

  // ---- Kept for the framework ----
  const std::shared_ptr<PlatformParts> platform;
  const platform::HWND hwnd;
  const WindowId id;
  /// Never null.
  std::shared_ptr<WindowCallbacks> callbacks = std::make_shared<WindowCallbacks>();
  std::unique_ptr<WindowRenderer> renderer;  // none once the system's window is gone
  std::shared_ptr<SpriteAtlas> sprite_atlas;
  const std::shared_ptr<CaptionState> caption;  // for a window with its title bar on demand
  QuietGlass glass;

  void set_input_handler(std::unique_ptr<TextInputHandler> handler);
  std::unique_ptr<TextInputHandler> take_input_handler();

  // ---- Place ----
  Bounds bounds;  // of the drawing area, in logical pixels
  float scale_factor = 1;
  std::optional<PlatformDisplay> display;

  platform::RECT device_rect(const Bounds& logical) const;
  Bounds logical_bounds(const platform::RECT& device) const;
  Point logical(platform::POINT device) const;
  /// The place that the window returns to, and whether it is maximised.
  WindowBounds placed_bounds() const;

  struct Fullscreen {
    platform::LONG_PTR style;
    platform::RECT rect;
    WindowBounds bounds;
  };
  /// From before the window was full screen; none while it isn't.
  std::optional<Fullscreen> fullscreen;
  void toggle_fullscreen();

  /// A window that was made hidden: how it is to be shown.
  enum class FirstShow { Nothing, Normally, Maximized, Fullscreen };
  FirstShow first_show = FirstShow::Nothing;
  platform::WINDOWPLACEMENT first_placement;
  void show();

  // ---- Appearance ----
  WindowAppearance system_look = WindowAppearance::Light;
  std::optional<WindowAppearance> preferred_look;
  WindowAppearance appearance() const { return preferred_look.value_or(system_look); }
  /// False when that was the preference already.
  bool set_appearance(std::optional<WindowAppearance> preference);
  void set_background(WindowBackground background);

  /// The window draws its own title bar without a caption state.
  bool has_custom_frame = false;

 private:
  struct Entry;
  static const Entry entries[];

  /// Calls the framework when it may be called again: after the present message.
  void call_later(std::function<void(WindowInner&)> call);
  bool send_input(const InputEvent& event);
  /// The handler is away while it is used, and comes back unless another was set meanwhile.
  bool with_input_handler(const std::function<void(TextInputHandler&)>& use);

  // Keys (keyboard_messages.cc, composition_messages.cc).
  Answer key_down(const WindowMessage& message);
  Answer key_up(const WindowMessage& message);
  Answer system_key_down(const WindowMessage& message);
  Answer system_key_up(const WindowMessage& message);
  Answer character(const WindowMessage& message);
  Answer dead_character(const WindowMessage& message);
  Answer keyboard_layout_changed(const WindowMessage& message);
  Answer composition_started(const WindowMessage& message);
  Answer composition_changed(const WindowMessage& message);
  std::optional<ModifierChange> modifier_change(int key, const Modifiers& now);

  // Pointer (pointer_messages.cc, touch_messages.cc).
  Answer mouse_down(const WindowMessage& message);
  Answer mouse_up(const WindowMessage& message);
  Answer mouse_moved(const WindowMessage& message);
  Answer mouse_left(const WindowMessage& message);
  Answer wheel(const WindowMessage& message);
  Answer horizontal_wheel(const WindowMessage& message);
  Answer set_cursor(const WindowMessage& message);
  Answer cursor_changed(const WindowMessage& message);
  Answer finger_down(const WindowMessage& message);
  Answer finger_moved(const WindowMessage& message);
  Answer finger_up(const WindowMessage& message);
  Answer finger_lost(const WindowMessage& message);
  void track_mouse(CaptionState::TrackedArea area);
  ButtonPress press(MouseButton button, platform::POINT client);
  void forget_touches();
  void cancel_touch();

  // Life and place (geometry_messages.cc).
  Answer created(const WindowMessage& message);
  Answer destroyed(const WindowMessage& message);
  Answer close_requested(const WindowMessage& message);
  Answer paint(const WindowMessage& message);
  Answer paint_forced(const WindowMessage& message);
  Answer timer(const WindowMessage& message);
  Answer shown(const WindowMessage& message);
  Answer moved(const WindowMessage& message);
  Answer sized(const WindowMessage& message);
  Answer dpi_changed(const WindowMessage& message);
  Answer min_max_info(const WindowMessage& message);
  Answer displays_changed(const WindowMessage& message);
  Answer activated(const WindowMessage& message);
  Answer modal_loop_began(const WindowMessage& message);
  Answer modal_loop_ended(const WindowMessage& message);
  void draw_frame(bool forced);
  void resize(int32_t width, int32_t height, bool renderer_too);
  void check_held_deactivation();
  bool is_busy_with_user() const;

  // The frame (frame_messages.cc).
  Answer frame_size(const WindowMessage& message);
  Answer hit_test(const WindowMessage& message);
  Answer frame_mouse_moved(const WindowMessage& message);
  Answer frame_pressed(const WindowMessage& message);
  Answer frame_released(const WindowMessage& message);
  Answer system_command(const WindowMessage& message);
  bool draws_own_frame() const;
  void recalculate_frame();
  void reset_caption();
  /// Does what a click on this button of the title bar does.
  void carry_out(CaptionHit button);

  // Settings (settings_messages.cc).
  Answer settings_changed(const WindowMessage& message);
  Answer colors_changed(const WindowMessage& message);
  Answer power_changed(const WindowMessage& message);
  Answer session_changed(const WindowMessage& message);
  Answer composition_switched(const WindowMessage& message);
  Answer refresh_requested(const WindowMessage& message);
  Answer refresh_glass(const WindowMessage& message);
  Answer devices_replaced(const WindowMessage& message);
  void evaluate_glass();
  bool take_over_high_contrast();

  std::unique_ptr<TextInputHandler> input_handler_;
  uint64_t input_handler_changes_ = 0;
  std::optional<Modifiers> told_modifiers_;
  std::optional<bool> told_caps_lock_;
  /// A key was pressed since the window has the keyboard. Until then what repeats was pressed in
  /// another window, and is for nobody; later it can't be, because only the latest key repeats.
  bool has_pressed_key_ = false;
  char16_t high_surrogate_ = 0;
  /// The Alt key was part of a command: its release opens no menu.
  bool suppress_key_menu_ = false;

  ClickSeries clicks_;
  Touches touches_;
  WheelSettings wheel_;
  bool hovered_ = false;
  /// A button of the frame that is held down (HTCLOSE and so on).
  platform::LRESULT pressed_part_ = platform::HTNOWHERE;

  bool minimized_ = false;
  bool content_lost_ = false;  // and no frame was shown since
  bool appearance_notice_waits_ = false;
  const std::optional<Size> min_size_;
  std::optional<TaskbarPosition> taskbar_;
};

}  // namespace vantor
