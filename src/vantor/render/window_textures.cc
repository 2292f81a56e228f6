/*
 * Makes a window's large textures on first use and frees those left idle. Drawing marks a slot
 * through use; release_idle, run after the frame, turns the mark into a time and empties slots
 * whose time is ten seconds old. The enum's value is the index of the slot and of its label, so
 * all three have to keep the same order.
 */
#include "vantor/render/window_textures.h"

#include <algorithm>

#include "base/log.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

base::Result<gpu::Texture> create(WindowTexture which, gpu::Device& device, uint32_t width,
                                  uint32_t height) {
  switch (which) {
    case WindowTexture::PathSamples:
      return device.create_texture({width, height, gpu::Format::Bgra8, 4});
    case WindowTexture::PostReadBack:
      return device.create_texture({width, height, gpu::Format::Bgra8});
    case WindowTexture::Afterglow: {
      gpu::Texture texture = TRY(device.create_texture({width, height, gpu::Format::Bgra8}));
      device.context().clear(texture, {});  // nothing has glowed yet
      return texture;
    }
    case WindowTexture::Bloom:
      // Half the window each way. A side of 1 would become 0, hence the lower limit.
      return device.create_texture(
          {std::max(width / 2, 1u), std::max(height / 2, 1u), gpu::Format::Rgba8});
  }
  std::unreachable();
}

}  // namespace

base::Result<gpu::Texture*> WindowTextures::use(WindowTexture which, gpu::Device& device,
                                                uint32_t width, uint32_t height) {
  Slot& slot = slots_[static_cast<size_t>(which)];
  // The size matters only when the texture is missing; an existing one is returned as it is. So
  // resize has to run when the window changes, and it replaces the texture behind pointers given
  // out earlier.
  if (!slot.texture) slot.texture = TRY(create(which, device, width, height));
  slot.used_this_frame = true;
  return &slot.texture;
}

base::Result<> WindowTextures::resize(gpu::Device& device, uint32_t width, uint32_t height) {
  // All go before the first is made: a failure leaves none with the old size.
  std::array<bool, std::tuple_size_v<decltype(slots_)>> existed;
  for (size_t i = 0; i < slots_.size(); ++i)
    existed[i] = static_cast<bool>(std::exchange(slots_[i].texture, {}));
  for (size_t i = 0; i < slots_.size(); ++i) {
    // Only textures that existed come back. The slots' times are left alone, so a resize doesn't
    // count as use.
    if (existed[i])
      slots_[i].texture = TRY(create(static_cast<WindowTexture>(i), device, width, height));
  }
  return {};
}

void WindowTextures::release_idle(Instant now) {
  static constexpr std::array<std::string_view, 4> labels{"paths' four-sample target",
                                                          "post read-back", "afterglow's memory",
                                                          "half-res kawase bloom target"};
  for (size_t i = 0; i < slots_.size(); ++i) {
    Slot& slot = slots_[i];
    if (std::exchange(slot.used_this_frame, false)) {
      slot.last_use = now;
    } else if (slot.texture && !keep_all_ && (!slot.last_use || now - *slot.last_use >= 10s)) {
      // This clears the time as well, and the empty slot isn't logged again.
      slot = {};
      base::log(base::LogLevel::Info, "vantor::platform::windows::directx_renderer",
                "Let go of the {}: no frame has used it lately", labels[i]);
    }
  }
}

}  // namespace vantor
