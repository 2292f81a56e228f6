// A bare window on the screen, for tests that draw into it and look at the result.
#pragma once
#include <array>
#include <cstdint>

#include "platform/gpu/swap_chain.h"

namespace platform::gpu {

class ScreenWindow {
 public:
  /// A depth of 32 has room for transparency, 24 hasn't.
  ScreenWindow(uint32_t width, uint32_t height, int depth);
  ~ScreenWindow();
  ScreenWindow(const ScreenWindow&) = delete;
  ScreenWindow& operator=(const ScreenWindow&) = delete;

  NativeWindow id() const { return id_; }
  void resize(uint32_t width, uint32_t height);

  using Pixel = std::array<uint8_t, 4>;  // red, green, blue, alpha
  Pixel pixel(int x, int y) const;
  /// Waits for what was presented to arrive: the pixel as it is then, or in the end.
  Pixel pixel_once_it_is(const Pixel& wanted, int x, int y) const;

 private:
  void* connection_;
  NativeWindow id_ = 0;
};

}  // namespace platform::gpu
