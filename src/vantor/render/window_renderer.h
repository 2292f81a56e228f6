// A window's way to the screen: it draws and shows finished scenes, keeps to the
// pace of the screen, and survives the loss of the graphics device. Main thread only.
//
//   auto renderer = TRY(create_window_renderer(devices, {.window = id, .glass = true}));
//   TRY(renderer->resize(940, 600));
//   base::Result<> shown = renderer->draw(scene);
#pragma once
#include <memory>
#include <optional>

#include "base/result.h"
#include "vantor/platform/window.h"
#include "vantor/render/directx_renderer.h"

namespace vantor {

struct WindowRendererOptions {
  /// An X11 window that exists already. Glass needs one of depth 32.
  gpu::NativeWindow window = 0;
  bool disable_composition = false;
  /// The window wants to show glass; where that fails it is opaque.
  bool glass = false;
};

class WindowRenderer {
 public:
  explicit WindowRenderer(const WindowRendererOptions& options);

  /// For `PlatformWindow::draw`. After a failure the frame wasn't shown; the next may be.
  base::Result<> draw(const Scene& scene);
  base::Result<> resize(uint32_t width, uint32_t height);

  /// False while the last frame is on its way: drawing another would have to wait.
  bool is_ready_for_frame();
  void wait_for_last_frame();
  /// Can the desktop shine through the window?
  bool can_show_glass() const { return renderer_ && renderer_->composition_is_healthy(); }
  /// Black instead of transparent behind everything.
  void set_opaque_backing(bool opaque) { opaque_backing_ = opaque; }

  std::shared_ptr<SpriteAtlas> sprite_atlas() const { return atlas_; }
  std::optional<GpuDriverInfo> gpu_driver_info() const;

  void request_frame_capture() { capture_requested_ = renderer_ != nullptr; }
  base::Result<CapturedFrame> take_captured_frame();

  /// Moves the window to another device. It may fail, which is logged; then frames
  /// fail until the next device. A window with glass has to look at its caption again.
  void recover_from_device_loss(const GpuDevices& devices);

 private:
  friend base::Result<std::unique_ptr<WindowRenderer>> create_window_renderer(
      const GpuDevices& devices, const WindowRendererOptions& options);

  base::Result<> attach(const GpuDevices& devices);
  base::Result<> attach_once(const GpuDevices& devices, bool disable_composition);
  base::Result<> capture();

  WindowRendererOptions options_;
  std::shared_ptr<GpuAtlas> atlas_;
  std::unique_ptr<DirectXRenderer> renderer_;
  std::optional<GpuTimer> timer_;  // only where somebody wants to know
  uint32_t width_ = 1;
  uint32_t height_ = 1;
  bool paces_frames_;  // by waiting for the last one
  bool opaque_backing_ = false;
  bool capture_requested_ = false;
  std::optional<CapturedFrame> captured_;
};

/// For a new window. One that wants glass and can't have it gets an opaque renderer.
base::Result<std::unique_ptr<WindowRenderer>> create_window_renderer(
    const GpuDevices& devices, const WindowRendererOptions& options);

}  // namespace vantor
