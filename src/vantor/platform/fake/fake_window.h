// A window that exists only for a test. Set what it should report; call
// `callbacks` as the system would.
#pragma once
#include <unordered_map>

#include "vantor/platform/dispatcher.h"
#include "vantor/platform/window.h"

namespace vantor {

/// An atlas without pixels: tiles lie side by side in one endless texture.
class FakeAtlas final : public SpriteAtlas {
 public:
  std::unordered_map<AtlasKey, AtlasTile> tiles;
  uint64_t current_generation = 0;
  int builds = 0;

  base::Result<std::optional<AtlasTile>> get_or_insert_with(const AtlasKey& key,
                                                            const Build& build) override;
  void remove(const AtlasKey& key) override { tiles.erase(key); }
  uint64_t generation() const override { return current_generation; }
  base::Result<bool> update(const AtlasKey& key, DeviceSize size,
                            std::span<const uint8_t> bytes) override;

 private:
  int next_x_ = 0;
};

/// The event as the system tells it: a key that has no time yet is pressed now.
InputEvent with_time(InputEvent event, const PlatformDispatcher& clock);

/// What the system keeps of a window. The test holds it; it outlives the `Window`.
struct FakeWindowState {
  WindowId id;
  WindowOptions options;
  bool closed = false;  // the framework let go of the window

  WindowBounds window_bounds;
  float scale_factor = 1;
  std::optional<PlatformDisplay> display;
  WindowAppearance appearance = WindowAppearance::Light;
  std::optional<WindowAppearance> appearance_preference;
  WindowBackground background = WindowBackground::Opaque;
  Point mouse_position;
  Modifiers modifiers;
  bool capslock = false;
  bool is_active = true;
  bool is_visible = true;
  GlassStatus glass_status;
  std::string title;

  /// The last prompt; send the index of an answer, or drop the sender to dismiss it.
  struct Prompt {
    PromptLevel level;
    std::string message;
    std::optional<std::string> detail;
    std::vector<PromptAnswer> answers;
    base::Sender<size_t> answer;
  };
  std::optional<Prompt> prompt;
  bool shows_prompts = true;

  int frames_drawn = 0;
  bool can_draw = true;
  const Scene* last_scene = nullptr;  // only valid while the window keeps it
  std::shared_ptr<FakeAtlas> atlas = std::make_shared<FakeAtlas>();
  std::shared_ptr<WindowCallbacks> callbacks = std::make_shared<WindowCallbacks>();
  std::unique_ptr<TextInputHandler> input_handler;
  std::shared_ptr<const PlatformDispatcher> clock;

  /// Each does what the system would, callback included.
  DispatchOutcome input(const InputEvent& event);
  void request_frame(FrameRequest request = {});
  void resize(Size content_size);
  void set_active(bool active);
  /// The user closes the window. False when it may not close.
  bool close();
  /// The user clicks a button of the title bar.
  void press_caption(CaptionHit button);
};

class FakeWindow final : public PlatformWindow {
 public:
  explicit FakeWindow(std::shared_ptr<FakeWindowState> state) : state_(std::move(state)) {}
  ~FakeWindow() override;

  void set_callbacks(std::shared_ptr<WindowCallbacks> callbacks) override;
  void set_input_handler(std::unique_ptr<TextInputHandler> handler) override;
  std::unique_ptr<TextInputHandler> take_input_handler() override;

  Bounds bounds() const override { return state_->window_bounds.bounds; }
  WindowBounds window_bounds() const override { return state_->window_bounds; }
  Size content_size() const override { return bounds().size; }
  float scale_factor() const override { return state_->scale_factor; }
  std::optional<PlatformDisplay> display() const override { return state_->display; }
  WindowAppearance appearance() const override { return state_->appearance; }
  Point mouse_position() const override { return state_->mouse_position; }
  Modifiers modifiers() const override { return state_->modifiers; }
  bool capslock() const override { return state_->capslock; }
  bool is_active() const override { return state_->is_active; }
  bool is_visible() const override { return state_->is_visible; }
  bool is_maximized() const override { return is(WindowBounds::Kind::Maximized); }
  bool is_fullscreen() const override { return is(WindowBounds::Kind::Fullscreen); }
  GlassStatus glass_status() const override { return state_->glass_status; }
  std::optional<GpuDriverInfo> gpu_driver_info() const override { return std::nullopt; }
  NativeWindowHandle native_handle() const override;

  void resize(Size content_size) override { state_->resize(content_size); }
  void activate() override { state_->is_active = true; }
  void show() override { state_->is_visible = true; }
  void minimize() override { state_->is_visible = false; }
  void zoom() override { state_->window_bounds.kind = WindowBounds::Kind::Maximized; }
  void toggle_fullscreen() override;
  void set_title(std::string_view title) override { state_->title = title; }
  void set_background_appearance(WindowBackground background) override;
  bool set_appearance(std::optional<WindowAppearance> preference) override;
  std::optional<base::Receiver<size_t>> prompt(PromptLevel level, std::string message,
                                               std::optional<std::string> detail,
                                               std::vector<PromptAnswer> answers) override;

  base::Result<> draw(const Scene& scene) override;
  std::shared_ptr<SpriteAtlas> sprite_atlas() override { return state_->atlas; }
  void request_frame_capture() override {}
  base::Result<CapturedFrame> take_captured_frame() override;

 private:
  bool is(WindowBounds::Kind kind) const { return state_->window_bounds.kind == kind; }

  std::shared_ptr<FakeWindowState> state_;
};

}  // namespace vantor
