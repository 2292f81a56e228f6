/*
 * Holds the texture that is drawn into and brings it to the window through a Surface. Creation
 * chooses the surface once and then makes the back buffer; resizing replaces that buffer alone.
 * Off-screen there is no surface, and presenting has no window to fill.
 */
#include "platform/gpu/swap_chain.h"

#include "platform/gpu/gl.h"
#include "platform/gpu/surface.h"

namespace platform::gpu {

SwapChain::SwapChain(std::shared_ptr<Device> device, const SwapChainDesc& desc)
    : device_(std::move(device)), desc_(desc) {}

// Stands here because deleting through unique_ptr needs the whole of Surface, which the header
// only declares.
SwapChain::~SwapChain() = default;

base::Result<std::unique_ptr<SwapChain>> SwapChain::create(std::shared_ptr<Device> device,
                                                           const SwapChainDesc& desc) {
  device->context().bind();
  std::unique_ptr<SwapChain> chain(new SwapChain(std::move(device), desc));
  if (desc.window) TRY(chain->open_surface());
  TRY(chain->resize(desc.width, desc.height));
  return chain;
}

base::Result<> SwapChain::open_surface() {
  std::optional<WindowLook> look = device_->display().look_of(desc_.window);
  if (!look) return base::fail(base::ErrorKind::NotFound, "there is no such window");
  if (look->depth != 32) desc_.alpha_mode = AlphaMode::Ignore;
  if (device_->identity().is_software && !desc_.leave_to_driver) {
    base::Result<std::unique_ptr<Surface>> shared =
        open_shared_surface(device_, desc_.window, *look);
    // A failure is no error yet: surface_ stays empty, and the driver's way is tried next.
    if (shared) surface_ = std::move(*shared);
  }
  if (!surface_) surface_ = TRY(open_driver_surface(device_, desc_.window, *look));
  return {};
}

base::Result<> SwapChain::resize(uint32_t width, uint32_t height) {
  // The old texture is let go first, so that the two needn't exist together. If the new one fails,
  // desc_ keeps the old size.
  back_buffer_ = {};
  back_buffer_ = TRY(device_->create_texture({width, height, Format::Bgra8}));
  desc_.width = width;
  desc_.height = height;
  return {};
}

base::Result<> SwapChain::present() {
  TRY(device_->removed_reason());
  Context& context = device_->context();
  context.flush();
  base::Result<> shown;
  if (surface_) shown = surface_->show(back_buffer_, desc_.alpha_mode);
  // Asked before shown is returned, so that a lost device is reported as that and not as a failure
  // of the surface.
  if (glGetGraphicsResetStatus() != GL_NO_ERROR) device_->lost_ = true;
  TRY(device_->removed_reason());
  return shown;
}

bool SwapChain::wait_for_frame(std::chrono::milliseconds at_most) {
  if (surface_) return surface_->wait_until_shown(at_most);
  device_->context().bind();
  glFinish();
  return true;
}

}  // namespace platform::gpu
