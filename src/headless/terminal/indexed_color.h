// The 256 colours that programs name by number: 16 of a theme's palette, a cube
// of 6 by 6 by 6, and 24 greys.
#pragma once
#include <array>
#include <cstdint>

#include "parvex/color.h"

namespace headless {

using parvex::Rgb;

/// The first 16 colours: black, red, green, yellow, blue, magenta, cyan and white,
/// then the same once more, bright.
using BasePalette = std::array<Rgb, 16>;

constexpr Rgb indexed_to_rgb(uint8_t index, const BasePalette& palette) {
  if (index < 16) return palette[index];
  if (index >= 232) {
    auto grey = static_cast<uint8_t>(8 + 10 * (index - 232));
    return {grey, grey, grey};
  }
  constexpr uint8_t levels[] = {0, 95, 135, 175, 215, 255};
  int cell = index - 16;
  return {levels[cell / 36], levels[cell / 6 % 6], levels[cell % 6]};
}

}  // namespace headless
