// BMP files. Old programs write strange headers, which are read as far as they make sense.
#include <algorithm>
#include <array>
#include <cstdlib>

#include "platform/image/bitmap.h"
#include "platform/image/codecs.h"

namespace platform {
namespace {

constexpr size_t file_header_size = 14;

std::unexpected<base::Error> bmp_failure(const char* text) {
  return base::fail(base::ErrorKind::InvalidData, std::string("BMP: ") + text);
}

/// Gives each pixel a byte in place of the runs. What they pass over has the first colour.
base::Result<std::vector<uint8_t>> unpack_runs(FileBytes file, BitmapLayout& layout) {
  const bool has_halves = layout.bits == 4;  // two pixels in a byte
  // From here on the layout describes the unpacked bytes, so the caller's row_size and convert fit
  // them without knowing about runs.
  layout.bits = 8;
  std::vector<uint8_t> pixels(layout.size());
  size_t x = 0, y = 0;
  auto put = [&](size_t count, FileBytes colors) {
    // Pixels beyond the width are dropped and not carried into the next row: only the file's marks
    // move y.
    for (size_t i = 0; i < count && x < layout.width && y < layout.height; ++i, ++x) {
      // A run passes a single byte, which the remainder repeats: three pixels of 0x12 in halves
      // are 1, 2 and 1.
      const uint8_t color = colors[(has_halves ? i / 2 : i) % colors.size()];
      const uint8_t half = i % 2 == 0 ? color >> 4 : color & 15;
      pixels[y * layout.row_size() + x] = has_halves ? half : color;
    }
  };
  size_t at = 0;
  while (at + 2 <= file.size()) {
    const uint8_t count = file[at], value = file[at + 1];
    at += 2;
    if (count > 0) {
      put(count, FileBytes(&value, 1));
      continue;
    }
    enum : uint8_t { EndOfRow, EndOfPicture, Step };
    // The mark is believed wherever it stands, even with rows still to come.
    if (value == EndOfPicture) return pixels;
    if (value == EndOfRow) {
      x = 0;
      ++y;
      continue;
    }
    // A number above these three says how many pixels follow one by one.
    const size_t size = value == Step ? 2 : has_halves ? (value + 1) / 2 : value;
    // The loop's condition covered the two bytes just passed, so `at` is no larger than the file
    // and the difference can't wrap.
    if (file.size() - at < size) break;
    const FileBytes bytes = file.subspan(at, size);
    // The bytes are padded to an even number: 5 pixels in halves take (5 + 1) / 2 = 3 bytes, and a
    // fourth is skipped.
    at += size + size % 2;
    if (value == Step) {
      x += bytes[0];
      y += bytes[1];
    } else {
      put(value, bytes);
    }
  }
  // Some programs leave out the mark of the end.
  const bool is_complete = y >= layout.height || (y + 1 == layout.height && x >= layout.width);
  if (!is_complete) return bmp_failure("the file is incomplete");
  return pixels;
}

}  // namespace

/// The header grew over the years: `length` says how much of it the file has.
base::Result<BmpHeader> read_bmp_header(FileBytes rest) {
  if (rest.size() < 12) return bmp_failure("the header is broken or incomplete");
  uint32_t length = little_endian(rest.first(4));
  // A length within `rest` also keeps the palette's subtraction below from wrapping.
  if ((length != 12 && length < 40) || length > rest.size())
    return bmp_failure("the header is broken or incomplete");
  std::array<uint8_t, 56> header = {};
  // This copies beyond `length` too: masks that follow a header of 40 bytes land at 40 to 55,
  // where longer headers have them as fields. What the file lacks reads as 0.
  std::ranges::copy(rest.first(std::min(rest.size(), header.size())), header.begin());
  auto field = [&](size_t at, size_t size) {
    return little_endian(FileBytes(header).subspan(at, size));
  };

  BmpHeader result{.size = length};
  BitmapLayout& layout = result.layout;
  bool is_oldest = length == 12;
  uint32_t compression = is_oldest ? uint32_t{BitmapLayout::Plain} : field(16, 4);
  if (is_oldest) {
    layout.width = field(4, 2);
    layout.height = field(6, 2);
    layout.bits = field(10, 2);
  } else {
    auto height = static_cast<int32_t>(field(8, 4));
    layout.width = field(4, 4);
    // Widened first, because the lowest 32-bit number has no positive counterpart in an int32_t. A
    // negative height means that the top row comes first.
    layout.height = static_cast<uint32_t>(std::abs(int64_t{height}));
    layout.top_down = height < 0;
    layout.bits = field(14, 2);
  }

  std::array<uint32_t, 4> masks = {};
  switch (layout.bits) {
    case 1:
    case 4:
    case 8: {
      result.has_runs = (compression == BitmapLayout::Runs8 && layout.bits == 8) ||
                        (compression == BitmapLayout::Runs4 && layout.bits == 4);
      if (compression != BitmapLayout::Plain && !result.has_runs)
        return bmp_failure("an unknown compression");
      size_t entry = is_oldest ? 3 : 4;
      size_t count = size_t{1} << layout.bits;
      // A count of 0 means a full palette: with 4 bits that is 16 colours, or 64 bytes at 4 bytes
      // each. A larger count than the bits can name is cut down.
      if (uint32_t used = is_oldest ? 0 : field(32, 4)) count = std::min<size_t>(count, used);
      if ((rest.size() - length) / entry < count) return bmp_failure("the palette is incomplete");
      for (size_t i = 0; i < count; ++i) {
        FileBytes bgr = rest.subspan(length + i * entry, 3);
        // Stored as blue, green and red; a fourth byte is passed over, and the colour is opaque.
        layout.palette.push_back({bgr[2], bgr[1], bgr[0], 255});
      }
      result.size += count * entry;
      return result;
    }
    // Five bits a channel: 0x7C00 becomes shift 10 and maximum 31. The alpha mask of 0 leaves the
    // pixels opaque.
    case 16: masks = {0x7C00, 0x3E0, 0x1F, 0}; break;
    case 24:
    case 32: masks = {0xFF0000, 0xFF00, 0xFF, 0}; break;
    default: return bmp_failure("an unknown number of colors");
  }
  if (compression == BitmapLayout::Masks || compression == BitmapLayout::MasksWithAlpha) {
    bool has_alpha = length >= 56 || compression == BitmapLayout::MasksWithAlpha;
    masks = {field(40, 4), field(44, 4), field(48, 4), has_alpha ? field(52, 4) : 0};
    // Masks behind a shorter header add 4 bytes each to what comes before the pixels: 40 becomes
    // 52, or 56 with alpha.
    if (length < 52) result.size += has_alpha ? 16 : 12;
  } else if (compression != BitmapLayout::Plain) {
    return bmp_failure("an unknown compression");
  }
  std::ranges::transform(masks, layout.channels.begin(),
                         [](uint32_t mask) { return ChannelMask(mask); });
  return result;
}

base::Result<Pixels> decode_bmp(FileBytes file, const ImageLimits& limits) {
  if (file.size() < file_header_size || file[0] != 'B' || file[1] != 'M')
    return bmp_failure("this is no such file");
  auto [layout, header_size, has_runs] = TRY(read_bmp_header(file.subspan(file_header_size)));
  // Has to come before unpack_runs, which allocates by the width and height that the file claims.
  TRY(check_size(layout.width, layout.height, limits));
  uint32_t start = little_endian(file.subspan(10, 4));
  if (start > file.size()) return bmp_failure("the file is incomplete");
  FileBytes rows = file.subspan(start);
  std::vector<uint8_t> unpacked;
  // `rows` is only a view, so `unpacked` has to hold the bytes until the last row is converted.
  if (has_runs) rows = unpacked = TRY(unpack_runs(rows, layout));
  // Dividing avoids the overflow that row size times height could bring. For runs this measures
  // the unpacked rows.
  if (rows.size() / layout.row_size() < layout.height) return bmp_failure("the file is incomplete");
  Pixels pixels = TRY(blank_pixels(layout.width, layout.height, limits));
  const size_t row_size = size_t{4} * layout.width;
  for (uint32_t y = 0; y < layout.height; ++y) {
    // The answer is dropped: a pixel whose colour the palette lacks turns black, and the picture
    // is still decoded.
    layout.convert(layout.row(rows, y), std::span(pixels.rgba).subspan(y * row_size, row_size));
  }
  return pixels;
}

}  // namespace platform
