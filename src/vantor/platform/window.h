// A window of the system, as the framework's `Window` drives it. Main thread only.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"
#include "base/result.h"
#include "vantor/platform/caption_state.h"
#include "vantor/platform/display.h"
#include "vantor/platform/sprite_atlas.h"
#include "vantor/platform/text_input.h"
#include "vantor/values/ids.h"
#include "vantor/values/input_event.h"
#include "vantor/values/shared_text.h"

namespace vantor {

class Scene;

struct WindowBounds {
  enum class Kind : uint8_t { Windowed, Maximized, Fullscreen };
  Kind kind = Kind::Windowed;
  /// The place that the window returns to when it is neither.
  Bounds bounds;
  friend bool operator==(const WindowBounds&, const WindowBounds&) = default;
};

enum class WindowAppearance : uint8_t { Light, VibrantLight, Dark, VibrantDark };
constexpr bool is_dark(WindowAppearance appearance) {
  return appearance >= WindowAppearance::Dark;
}

enum class WindowBackground : uint8_t { Opaque, Transparent, Blurred, QuietGlass, MicaAlt };
enum class WindowKind : uint8_t { Normal, PopUp };
enum class WindowDecorations : uint8_t { Server, Client };

struct TitlebarOptions {
  std::optional<SharedText> title;
  /// The window draws its own title bar.
  bool appears_transparent = false;
  std::optional<Point> traffic_light_position;
};

struct WindowOptions {
  /// Chosen by the framework where it is left out.
  std::optional<WindowBounds> bounds;
  std::optional<TitlebarOptions> titlebar = TitlebarOptions{};
  bool focus = true;
  bool show = true;
  bool is_movable = true;
  bool is_resizable = true;
  bool is_minimizable = true;
  WindowKind kind = WindowKind::Normal;
  std::optional<uint32_t> display_id;
  WindowDecorations decorations = WindowDecorations::Server;
  WindowBackground background = WindowBackground::Opaque;
  /// Follows the system where it is left out.
  std::optional<WindowAppearance> appearance;
  std::string app_id;
  std::optional<Size> min_size;
  std::optional<std::string> tabbing_identifier;
  /// For a window that draws its own title bar on demand.
  std::shared_ptr<CaptionState> caption_state;
};

/// Why a window that asked for glass shows it or not.
struct GlassStatus {
  bool glass_on = false;
  bool high_contrast = false;
  bool transparency_reduced = true;
  bool settings_read = false;
  /// The system can show glass at all.
  bool is_possible = false;
  friend bool operator==(const GlassStatus&, const GlassStatus&) = default;
};

struct GpuDriverInfo {
  std::string device_name;
  std::string vendor_name;
  std::string driver_info = "Unknown Driver";
  bool is_software_emulated = false;
};

struct CapturedFrame {
  DeviceSize size;
  std::vector<uint8_t> rgba;
};

enum class PromptLevel : uint8_t { Info, Warning, Critical };

struct PromptAnswer {
  enum class Kind : uint8_t { Ok, Cancel, Other };
  Kind kind = Kind::Other;
  SharedText label;

  /// "Ok" and "Cancel", written exactly so, have a kind of their own.
  static PromptAnswer from_label(SharedText label);
  friend bool operator==(const PromptAnswer&, const PromptAnswer&) = default;
};

enum class ResizeEdge : uint8_t {
  Top,
  TopRight,
  Right,
  BottomRight,
  Bottom,
  BottomLeft,
  Left,
  TopLeft
};

struct FrameRequest {
  /// The last frame has to be shown again even if nothing changed.
  bool must_present = false;
  /// A new frame has to be drawn even if nothing changed.
  bool force_draw = false;
};

/// What the system tells a window. Kept as a whole: whoever calls one takes a copy
/// of the pointer first, so that a callback may replace them all while it runs.
struct WindowCallbacks {
  std::function<void(FrameRequest)> on_request_frame;
  std::function<DispatchOutcome(const InputEvent&)> on_input;
  std::function<void(bool active)> on_active_status_change;
  std::function<void(bool hovered)> on_hover_status_change;
  std::function<void(Size content_size, float scale_factor)> on_resize;
  std::function<void()> on_moved;
  std::function<bool()> on_should_close;
  /// The part of the title bar under the pointer; `None` elsewhere.
  std::function<CaptionHit()> on_hit_test_window_control;
  /// Once, when the window is being destroyed.
  std::function<void()> on_close;
  std::function<void()> on_appearance_changed;
};

/// The system's own name for a window.
struct NativeWindowHandle {
  static constexpr uint16_t win32 = 9;
  uint16_t kind = win32;
  uintptr_t window = 0;
};

/// The window is destroyed some time after this object: whatever the system still
/// sends finds the callbacks gone.
class PlatformWindow {
 public:
  virtual ~PlatformWindow() = default;

  virtual void set_callbacks(std::shared_ptr<WindowCallbacks> callbacks) = 0;
  /// The text field that has the focus; none when no field has it.
  virtual void set_input_handler(std::unique_ptr<TextInputHandler> handler) = 0;
  virtual std::unique_ptr<TextInputHandler> take_input_handler() = 0;

  // Place and state.
  virtual Bounds bounds() const = 0;
  virtual WindowBounds window_bounds() const = 0;
  virtual Size content_size() const = 0;
  virtual float scale_factor() const = 0;
  virtual std::optional<PlatformDisplay> display() const = 0;
  virtual WindowAppearance appearance() const = 0;
  virtual Point mouse_position() const = 0;
  virtual Modifiers modifiers() const = 0;
  virtual bool capslock() const = 0;
  virtual bool is_active() const = 0;
  virtual bool is_visible() const = 0;
  virtual bool is_maximized() const = 0;
  virtual bool is_fullscreen() const = 0;
  virtual GlassStatus glass_status() const = 0;
  virtual std::optional<GpuDriverInfo> gpu_driver_info() const = 0;
  virtual NativeWindowHandle native_handle() const = 0;

  // Requests. Those that move, show or resize the window are carried out later.
  virtual void resize(Size content_size) = 0;
  virtual void activate() = 0;
  virtual void show() = 0;
  virtual void minimize() = 0;
  virtual void zoom() = 0;
  virtual void toggle_fullscreen() = 0;
  virtual void set_title(std::string_view title) = 0;
  virtual void set_background_appearance(WindowBackground background) = 0;
  /// None follows the system. False when that was the preference already.
  virtual bool set_appearance(std::optional<WindowAppearance> preference) = 0;
  /// The index of the chosen answer arrives later; the channel closes without one
  /// when the prompt was dismissed. None when the system shows no prompts.
  virtual std::optional<base::Receiver<size_t>> prompt(PromptLevel level, std::string message,
                                                       std::optional<std::string> detail,
                                                       std::vector<PromptAnswer> answers) = 0;

  // Drawing.
  /// After a failure the frame wasn't shown; the next may be.
  virtual base::Result<> draw(const Scene& scene) = 0;
  virtual std::shared_ptr<SpriteAtlas> sprite_atlas() = 0;
  /// Keeps the pixels of the next frame for `take_captured_frame`.
  virtual void request_frame_capture() = 0;
  virtual base::Result<CapturedFrame> take_captured_frame() = 0;

  // For windows that draw their own title bar.
  /// How far the pointer moves before a press is a drag.
  virtual Size drag_threshold() const { return {4, 4}; }
  virtual bool frame_border_visible() const { return false; }
  /// Takes the system's border away and rounds the corners, or undoes it.
  virtual void set_caption_frame_style(bool draws_caption) { (void)draws_caption; }

  // What only some systems have.
  /// Systems that move windows by their caption do nothing here.
  virtual void begin_window_move() {}
  virtual void begin_window_resize(ResizeEdge) {}
  virtual WindowDecorations decorations() const { return WindowDecorations::Server; }
  struct Controls {
    bool fullscreen = true;
    bool maximize = true;
    bool minimize = true;
    bool window_menu = true;
  };
  virtual Controls window_controls() const { return {}; }
  /// Window tabs of the system: without them the callbacks are dropped, never called.
  struct TabCallbacks {
    std::function<void()> on_select_next_tab;
    std::function<void()> on_select_previous_tab;
    std::function<void()> on_move_tab_to_new_window;
    std::function<void()> on_merge_all_windows;
    std::function<void()> on_toggle_tab_bar;
  };
  virtual void set_tab_callbacks(TabCallbacks) {}
  virtual void set_tabbing_identifier(std::optional<std::string>) {}
};

}  // namespace vantor
