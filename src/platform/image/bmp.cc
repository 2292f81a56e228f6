#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

#include "platform/image/codecs.h"

namespace platform {
namespace {

constexpr size_t file_header_size = 14;
enum Compression : uint32_t { Plain = 0, Masks = 3, MasksWithAlpha = 6 };

uint32_t little_endian(FileBytes bytes) {
  uint32_t value = 0;
  for (size_t i = bytes.size(); i-- > 0;) value = value << 8 | bytes[i];
  return value;
}

using Color = std::array<uint8_t, 4>;

/// Where each of red, green, blue and alpha lies in a pixel's number.
using ChannelMasks = std::array<uint32_t, 4>;

struct Layout {
  uint32_t width = 0;
  uint32_t height = 0;
  bool top_down = false;
  uint32_t bits = 0;  // a pixel
  ChannelMasks masks = {};
  std::vector<Color> palette;  // for up to 8 bits

  uint64_t row_size() const { return (uint64_t{width} * bits + 31) / 32 * 4; }
};

std::unexpected<base::Error> failure(const char* text) {
  return base::fail(base::ErrorKind::InvalidData, std::string("BMP: ") + text);
}

/// The header grew over the years: `length` says how much of it the file has.
base::Result<Layout> read_layout(FileBytes file) {
  if (file.size() < file_header_size + 12 || file[0] != 'B' || file[1] != 'M')
    return failure("this is no such file");
  FileBytes rest = file.subspan(file_header_size);
  uint32_t length = little_endian(rest.first(4));
  if ((length != 12 && length < 40) || length > rest.size())
    return failure("the header is broken or incomplete");
  std::array<uint8_t, 56> header = {};
  std::ranges::copy(rest.first(std::min(rest.size(), header.size())), header.begin());
  auto field = [&](size_t at, size_t size) {
    return little_endian(FileBytes(header).subspan(at, size));
  };

  Layout layout;
  bool is_oldest = length == 12;
  uint32_t compression = is_oldest ? uint32_t{Plain} : field(16, 4);
  if (is_oldest) {
    layout.width = field(4, 2);
    layout.height = field(6, 2);
    layout.bits = field(10, 2);
  } else {
    auto height = static_cast<int32_t>(field(8, 4));
    layout.width = field(4, 4);
    layout.height = static_cast<uint32_t>(std::abs(int64_t{height}));
    layout.top_down = height < 0;
    layout.bits = field(14, 2);
  }

  switch (layout.bits) {
    case 1:
    case 4:
    case 8: {
      if (compression != Plain) return failure("compressed pictures are not supported");
      size_t entry = is_oldest ? 3 : 4;
      size_t count = size_t{1} << layout.bits;
      if (uint32_t used = is_oldest ? 0 : field(32, 4)) count = std::min<size_t>(count, used);
      if ((rest.size() - length) / entry < count) return failure("the palette is incomplete");
      for (size_t i = 0; i < count; ++i) {
        FileBytes bgr = rest.subspan(length + i * entry, 3);
        layout.palette.push_back({bgr[2], bgr[1], bgr[0], 255});
      }
      return layout;
    }
    case 16: layout.masks = {0x7C00, 0x3E0, 0x1F, 0}; break;
    case 24:
    case 32: layout.masks = {0xFF0000, 0xFF00, 0xFF, 0}; break;
    default: return failure("an unknown number of colors");
  }
  if (compression == Masks || compression == MasksWithAlpha) {
    bool has_alpha = length >= 56 || compression == MasksWithAlpha;
    layout.masks = {field(40, 4), field(44, 4), field(48, 4), has_alpha ? field(52, 4) : 0};
  } else if (compression != Plain) {
    return failure("compressed pictures are not supported");
  }
  return layout;
}

uint8_t channel(uint32_t number, uint32_t mask, uint8_t if_missing) {
  if (mask == 0) return if_missing;
  int shift = std::countr_zero(mask);
  return static_cast<uint8_t>(uint64_t{(number & mask) >> shift} * 255 / (mask >> shift));
}

Color pixel(const Layout& layout, FileBytes row, size_t x) {
  if (layout.palette.empty()) {
    size_t size = layout.bits / 8;
    uint32_t number = little_endian(row.subspan(x * size, size));
    const ChannelMasks& masks = layout.masks;
    return {channel(number, masks[0], 0), channel(number, masks[1], 0),
            channel(number, masks[2], 0), channel(number, masks[3], 255)};
  }
  size_t bit = x * layout.bits;
  size_t number = row[bit / 8] >> (8 - layout.bits - bit % 8) & ((1u << layout.bits) - 1);
  return number < layout.palette.size() ? layout.palette[number] : Color{0, 0, 0, 255};
}

}  // namespace

base::Result<Pixels> decode_bmp(FileBytes file, const ImageLimits& limits) {
  Layout layout = TRY(read_layout(file));
  TRY(check_size(layout.width, layout.height, limits));
  uint32_t start = little_endian(file.subspan(10, 4));
  if (start > file.size() || (file.size() - start) / layout.row_size() < layout.height)
    return failure("the file is incomplete");
  Pixels pixels = TRY(blank_pixels(layout.width, layout.height, limits));
  auto out = pixels.rgba.begin();
  for (size_t y = 0; y < layout.height; ++y) {
    size_t stored = layout.top_down ? y : layout.height - 1 - y;
    FileBytes row = file.subspan(start + stored * layout.row_size(), layout.row_size());
    for (size_t x = 0; x < layout.width; ++x)
      out = std::ranges::copy(pixel(layout, row, x), out).out;
  }
  return pixels;
}

}  // namespace platform
