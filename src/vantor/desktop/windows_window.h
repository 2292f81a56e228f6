// The framework's handle on a window of the system.
#pragma once
#include <memory>

#include "vantor/desktop/drop_handler.h"
#include "vantor/desktop/window_inner.h"
#include "vantor/platform/window.h"

namespace vantor {

/// Requests that the system answers with messages are carried out by a task, so that
/// they never come back into the framework while it is busy.
class WindowsWindow final : public PlatformWindow {
 public:
  /// Fails with the system's reason.
  static base::Result<std::unique_ptr<PlatformWindow>> open(std::shared_ptr<PlatformParts> platform,
                                                            WindowId id,
                                                            const WindowOptions& options,
                                                            const WindowBounds& bounds,
                                                            bool disable_composition);
  ~WindowsWindow() override;

  void set_callbacks(std::shared_ptr<WindowCallbacks> callbacks) override;
  void set_input_handler(std::unique_ptr<TextInputHandler> handler) override;
  // Ownership passes back to the caller with the returned pointer, as it passed in through
  // set_input_handler().
  std::unique_ptr<TextInputHandler> take_input_handler() override;

  // Copied from the record in `inner_` without asking the system, so the answer is as current as
  // the last write to that record.
  Bounds bounds() const override { return inner_->bounds; }
  WindowBounds window_bounds() const override;
  // This is the size part of what bounds() gives, so the two can't disagree.
  Size content_size() const override { return inner_->bounds.size; }
  float scale_factor() const override { return inner_->scale_factor; }
  std::optional<PlatformDisplay> display() const override { return inner_->display; }
  WindowAppearance appearance() const override { return inner_->appearance(); }
  Point mouse_position() const override;
  Modifiers modifiers() const override;
  bool capslock() const override;
  bool is_active() const override;
  bool is_visible() const override;
  bool is_maximized() const override;
  // There is no separate flag: the window counts as fullscreen exactly while this optional holds a
  // value, so setting or resetting it is what changes the answer.
  bool is_fullscreen() const override { return inner_->fullscreen.has_value(); }
  GlassStatus glass_status() const override { return inner_->glass.status(); }
  std::optional<GpuDriverInfo> gpu_driver_info() const override;
  NativeWindowHandle native_handle() const override;

  void resize(Size content_size) override;
  void activate() override;
  void show() override;
  void minimize() override;
  void zoom() override;
  void toggle_fullscreen() override;
  void set_title(std::string_view title) override;
  void set_background_appearance(WindowBackground background) override;
  bool set_appearance(std::optional<WindowAppearance> preference) override;
  /// None: the framework draws its own.
  std::optional<base::Receiver<size_t>> prompt(PromptLevel level, std::string message,
                                               std::optional<std::string> detail,
                                               std::vector<PromptAnswer> answers) override;

  base::Result<> draw(const Scene& scene) override;
  // The caller gets a share of the atlas, not a borrowed pointer, and may hold it beyond the life
  // of this window.
  std::shared_ptr<SpriteAtlas> sprite_atlas() override { return inner_->sprite_atlas; }
  void request_frame_capture() override;
  base::Result<CapturedFrame> take_captured_frame() override;

  Size drag_threshold() const override;
  bool frame_border_visible() const override;
  void set_caption_frame_style(bool draws_caption) override;

 private:
  // Private, so that outside code gets a window only through open(), which can report a failure
  // where a constructor has no result to return.
  explicit WindowsWindow(std::shared_ptr<WindowInner> inner);
  base::Result<> place(const WindowOptions& options, const WindowBounds& wanted);
  /// Carries out the request later, unless the window is gone by then.
  void soon(std::function<void(WindowInner&)> request);

  // Shared, so that the state stays valid for whoever else holds it, even after this handle is
  // destroyed.
  std::shared_ptr<WindowInner> inner_;
  // Declared after `inner_`: members are destroyed in reverse order, so this one goes first, while
  // the handle still holds the state.
  std::unique_ptr<DropHandler> drops_;
};

}  // namespace vantor
