// A bitmap's pixels as Windows stores them, for files and for the clipboard.
#pragma once
#include <array>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

namespace platform {

uint32_t little_endian(std::span<const uint8_t> bytes);

/// Where red, green, blue or alpha lies in a pixel's number.
struct ChannelMask {
  constexpr ChannelMask() = default;
  explicit constexpr ChannelMask(uint32_t mask)
      : shift(mask ? std::countr_zero(mask) : 0), maximum(mask >> shift) {}

  int shift = 0;
  uint32_t maximum = 0;  // 0: there is none
};

struct BitmapLayout {
  enum Compression : uint32_t { Plain = 0, Runs8 = 1, Runs4 = 2, Masks = 3, MasksWithAlpha = 6 };

  uint32_t width = 0;
  uint32_t height = 0;
  bool top_down = false;
  uint32_t bits = 0;  // a pixel
  std::array<ChannelMask, 4> channels;
  /// The colours that pixels of up to 8 bits name by number: red, green, blue and alpha.
  std::vector<std::array<uint8_t, 4>> palette;

  uint64_t row_size() const { return (uint64_t{width} * bits + 31) / 32 * 4; }
  uint64_t size() const { return row_size() * height; }
  /// Row `y` of the picture, counted from its top, whichever row `pixels` begin with.
  std::span<const uint8_t> row(std::span<const uint8_t> pixels, uint32_t y) const {
    return pixels.subspan((top_down ? y : height - 1 - y) * row_size(), row_size());
  }

  /// Four bytes a pixel: red, green, blue and alpha. False where a pixel has a colour that the
  /// palette lacks, and is black.
  bool convert(std::span<const uint8_t> row, std::span<uint8_t> rgba) const;
};

}  // namespace platform
