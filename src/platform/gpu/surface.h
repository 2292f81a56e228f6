// The last step of a picture, into a window. Two ways lead there, and a swap chain
// has one of them.
#pragma once
#include <chrono>
#include <memory>

#include "base/result.h"
#include "platform/gpu/display.h"
#include "platform/gpu/swap_chain.h"

namespace platform::gpu {

class Surface {
 public:
  virtual ~Surface() = default;
  virtual base::Result<> show(const Texture& picture, AlphaMode alpha_mode) = 0;
  /// Has the last picture arrived? Waits for it if need be.
  virtual bool wait_until_shown(std::chrono::milliseconds at_most) = 0;
};

/// The driver copies the picture on the graphics card.
base::Result<std::unique_ptr<Surface>> open_driver_surface(std::shared_ptr<Device> device,
                                                           NativeWindow window,
                                                           const WindowLook& look);

/// For pictures that are drawn in the processor's memory anyway: the X server
/// reads them from there, which takes a fraction of the driver's time. Fails where
/// the server runs on another machine.
base::Result<std::unique_ptr<Surface>> open_shared_surface(std::shared_ptr<Device> device,
                                                           NativeWindow window,
                                                           const WindowLook& look);

}  // namespace platform::gpu
