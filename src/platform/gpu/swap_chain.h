// What a window shows: the renderer draws into the back buffer, and `present`
// copies that into the window. The back buffer keeps its content, so that the
// same picture can be shown again.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>

#include "base/result.h"
#include "platform/gpu/device.h"

namespace platform::gpu {

/// The number that X11 gives a window; 0 draws off-screen, with nothing to show it in.
using NativeWindow = unsigned long;

class Surface;

enum class AlphaMode : uint8_t {
  Premultiplied,  // the desktop shows through where alpha is below 1
  Ignore,         // the window is opaque whatever was drawn
};

struct SwapChainDesc {
  NativeWindow window = 0;
  uint32_t width = 1;
  uint32_t height = 1;
  AlphaMode alpha_mode = AlphaMode::Ignore;
  /// Has the driver bring the picture to the screen even where there is a faster
  /// way; for tests of that.
  bool leave_to_driver = false;
};

class SwapChain {
 public:
  ~SwapChain();
  SwapChain(const SwapChain&) = delete;
  SwapChain& operator=(const SwapChain&) = delete;

  Texture& back_buffer() { return back_buffer_; }
  /// What was asked for, but with `Ignore` where the window has no room for transparency.
  const SwapChainDesc& desc() const { return desc_; }

  /// The new back buffer's content is undefined. After an error there is none.
  base::Result<> resize(uint32_t width, uint32_t height);
  base::Result<> present();

  /// True once the last presented frame has arrived, so that at most one is ever on
  /// its way. Asking changes nothing: the answer stays true until the next `present`.
  /// Off-screen, a frame arrives when it is drawn, however long that takes.
  bool wait_for_frame(std::chrono::milliseconds at_most);

 private:
  friend class Driver;
  SwapChain(std::shared_ptr<Device> device, const SwapChainDesc& desc);

  static base::Result<std::unique_ptr<SwapChain>> create(std::shared_ptr<Device> device,
                                                         const SwapChainDesc& desc);
  base::Result<> open_surface();

  std::shared_ptr<Device> device_;
  SwapChainDesc desc_;
  Texture back_buffer_;
  std::unique_ptr<Surface> surface_;  // none off-screen
};

}  // namespace platform::gpu
