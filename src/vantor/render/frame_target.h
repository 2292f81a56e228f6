// What a frame is drawn with and into, for the passes that draw its parts. Each
// pass leaves the window as the target, with a viewport of its size.
#pragma once
#include <cstdint>

#include "platform/gpu/device.h"
#include "vantor/platform/dispatcher.h"
#include "vantor/render/window_textures.h"

namespace vantor {

namespace gpu = platform::gpu;

struct FrameTarget {
  gpu::Device& device;
  gpu::Texture& back_buffer;
  WindowTextures& textures;
  /// When the frame began.
  Instant now;

  gpu::Context& context() const { return device.context(); }
  uint32_t width() const { return back_buffer.width(); }
  uint32_t height() const { return back_buffer.height(); }
  gpu::Viewport viewport() const {
    return {0, 0, static_cast<float>(width()), static_cast<float>(height())};
  }

  void target_window() const {
    context().set_targets(back_buffer);
    context().set_viewport(viewport());
  }
  base::Result<gpu::Texture*> texture(WindowTexture which) const {
    return textures.use(which, device, width(), height());
  }
};

}  // namespace vantor
