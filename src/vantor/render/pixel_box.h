// From the scene's rectangles to whole pixels of the window.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

#include "platform/gpu/resources.h"
#include "vantor/values/geometry.h"

namespace vantor {

/// Within 0 and `limit`; 0 for what is no number.
inline int32_t whole_within(float value, uint32_t limit) {
  return static_cast<int32_t>(std::fmin(std::fmax(value, 0), static_cast<float>(limit)));
}

/// The pixels of a window that a rectangle touches, with a margin around it.
inline platform::gpu::Box touched_pixels(const Bounds& bounds, float margin, uint32_t width,
                                         uint32_t height) {
  return {whole_within(std::floor(bounds.left() - margin), width),
          whole_within(std::floor(bounds.top() - margin), height),
          whole_within(std::ceil(bounds.right() + margin), width),
          whole_within(std::ceil(bounds.bottom() + margin), height)};
}

}  // namespace vantor
