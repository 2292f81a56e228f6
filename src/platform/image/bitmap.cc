/*
 * Turns rows of stored pixels into red, green, blue and alpha bytes. Pixels of 16 bits and more
 * are numbers from which a mask cuts each channel; smaller ones are indexes into the palette.
 */
#include "platform/image/bitmap.h"

#include <algorithm>
#include <cstring>

namespace platform {

// {0x34, 0x12} gives 0x1234, and no bytes give 0.
uint32_t little_endian(std::span<const uint8_t> bytes) {
  uint32_t value = 0;
  for (size_t i = bytes.size(); i-- > 0;) value = value << 8 | bytes[i];
  return value;
}

namespace {

/// One channel of a pixel's number, rounded to 8 bits.
uint8_t scale(uint32_t number, ChannelMask mask, uint8_t if_missing) {
  if (mask.maximum == 0) return if_missing;
  const uint64_t value = number >> mask.shift & mask.maximum;
  if (mask.maximum == 255) return static_cast<uint8_t>(value);
  // With 5 bits, 16 becomes (16 * 255 + 15) / 31 = 132. The 64 bits keep the product from
  // overflowing under a wide mask.
  return static_cast<uint8_t>((value * 255 + mask.maximum / 2) / mask.maximum);
}

template <size_t size>
void convert_numbers(const BitmapLayout& layout, const uint8_t* in, std::span<uint8_t> rgba) {
  const auto [red, green, blue, alpha] = layout.channels;
  for (size_t at = 0; at < rgba.size(); at += 4, in += size) {
    uint32_t number = 0;
    // Fills the low bytes on a little-endian machine; of 3 bytes, the top one stays 0.
    std::memcpy(&number, in, size);
    rgba[at] = scale(number, red, 0);
    rgba[at + 1] = scale(number, green, 0);
    rgba[at + 2] = scale(number, blue, 0);
    rgba[at + 3] = scale(number, alpha, 255);
  }
}

}  // namespace

bool BitmapLayout::convert(std::span<const uint8_t> row, std::span<uint8_t> rgba) const {
  switch (bits) {
    case 16: convert_numbers<2>(*this, row.data(), rgba); return true;
    case 24: convert_numbers<3>(*this, row.data(), rgba); return true;
    case 32: convert_numbers<4>(*this, row.data(), rgba); return true;
  }
  bool is_complete = true;
  for (size_t x = 0; x < width; ++x) {
    const size_t bit = x * bits;
    // The leftmost pixel has the highest bits: with 4 bits a pixel, x = 3 begins at bit 12, the
    // low half of row[1].
    const size_t number = row[bit / 8] >> (8 - bits - bit % 8) & ((1u << bits) - 1);
    const bool is_known = number < palette.size();
    is_complete &= is_known;
    std::ranges::copy(is_known ? palette[number] : std::array<uint8_t, 4>{0, 0, 0, 255},
                      &rgba[x * 4]);
  }
  return is_complete;
}

}  // namespace platform
