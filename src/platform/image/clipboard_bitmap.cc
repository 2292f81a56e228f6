// Bitmaps of the clipboard. Any program may have made them, and a picture with wrong colours is
// worse than none: what isn't exactly right is refused.
#include <algorithm>
#include <bit>
#include <cstdlib>

#include "platform/image/bitmap.h"
#include "platform/image/clean_png.h"

namespace platform {

using base::ErrorKind;
using base::Result;
using Bytes = std::span<const uint8_t>;

namespace {

std::unexpected<base::Error> incomplete() {
  return base::fail(ErrorKind::InvalidData, "Invalid or incomplete clipboard bitmap");
}

std::unexpected<base::Error> unsupported() {
  return base::fail(ErrorKind::InvalidData, "Unsupported clipboard bitmap layout");
}

// `at` is a small constant in each call, so `at + 4` can't wrap.
Result<uint32_t> read_dib_u32(Bytes block, size_t at) {
  if (block.size() < at + 4) return incomplete();
  return little_endian(block.subspan(at, 4));
}

struct DibHeader {
  uint32_t size = 0;
  uint32_t compression = 0;
  uint32_t image_size = 0;
  uint32_t color_count = 0;
  /// Its channels and its palette are found later.
  BitmapLayout layout;
};

// The block must hold the whole header before `field` reads from it, since `field` checks nothing
// itself. Offsets 112 and 116 exist only in the 124-byte header, which is why its size is tested
// first.
Result<DibHeader> read_header(Bytes block) {
  if (block.size() > largest_clipboard_bitmap)
    return base::fail(ErrorKind::TooLarge, "Clipboard bitmap is too large");
  DibHeader header{.size = TRY(read_dib_u32(block, 0))};
  constexpr uint32_t sizes[] = {40, 52, 56, 108, 124};
  if (std::ranges::count(sizes, header.size) == 0 || block.size() < header.size)
    return unsupported();
  auto field = [&](size_t at, size_t size = 4) { return little_endian(block.subspan(at, size)); };
  const bool has_profile = header.size == 124 && (field(112) != 0 || field(116) != 0);
  if (field(12, 2) != 1 || has_profile) return unsupported();

  const auto height = static_cast<int32_t>(field(8));
  BitmapLayout& layout = header.layout;
  layout.width = field(4);
  // In 64 bits, as the lowest int32_t has no positive counterpart: it becomes 2147483648 here, and
  // the check of the dimensions refuses it.
  layout.height = static_cast<uint32_t>(std::abs(int64_t{height}));
  layout.top_down = height < 0;
  TRY(check_image_dimensions(layout.width, layout.height));
  layout.bits = field(14, 2);
  constexpr uint32_t depths[] = {1, 4, 8, 16, 24, 32};
  if (std::ranges::count(depths, layout.bits) == 0) return unsupported();
  header.compression = field(16);
  header.image_size = field(20);
  header.color_count = field(32);
  return header;
}

/// The masks stand behind the oldest header, and within the others.
size_t length_with_masks(const DibHeader& header) {
  // Three masks of 4 bytes end at 40 + 12 = 52, four at 56. Larger headers count them in their own
  // size.
  if (header.size != 40) return header.size;
  if (header.compression == BitmapLayout::Masks) return 52;
  return header.compression == BitmapLayout::MasksWithAlpha ? 56 : 40;
}

/// Where the colour table ends.
Result<uint64_t> dib_pixel_offset(const DibHeader& header) {
  // 64 bits keep 4 * 0xFFFFFFFF from wrapping to an offset within the block. With up to 8 bits, a
  // count of 0 means a full table: 256 colours at 8 bits, so that the pixels begin at 40 + 1024 =
  // 1064. With more bits, the colours are only skipped.
  uint64_t count = header.color_count;
  if (header.layout.bits <= 8) {
    const uint64_t most = uint64_t{1} << header.layout.bits;
    if (count > most) return incomplete();
    if (count == 0) count = most;
  }
  return length_with_masks(header) + 4 * count;
}

// ---- Where the colours are ----

using Masks = std::array<uint32_t, 4>;

Result<std::array<ChannelMask, 4>> parse_channel_masks(const Masks& masks, uint32_t bits) {
  std::array<ChannelMask, 4> channels;
  uint32_t taken = 0;
  for (size_t i = 0; i < masks.size(); ++i) {
    const uint32_t mask = masks[i];
    const bool is_alpha = i == 3;
    if (mask == 0 && is_alpha) continue;
    channels[i] = ChannelMask(mask);
    // A run of ones has a maximum such as 63, and 64 has a single bit. Adding in 64 bits keeps
    // 0xFFFFFFFF from wrapping to 0.
    const bool is_one_run = mask != 0 && std::has_single_bit(uint64_t{channels[i].maximum} + 1);
    // Channels may not share bits or reach beyond the pixel: 0xF0000 >> 16 leaves 0xF. The shift
    // is done in 64 bits because `bits` may be 32.
    if (!is_one_run || (mask & taken) != 0 || uint64_t{mask} >> bits != 0) return incomplete();
    taken |= mask;
  }
  return channels;
}

/// Many programs leave the fourth byte of each pixel empty, and mean no transparency by it.
bool has_any_alpha(Bytes pixels) {
  for (size_t i = 3; i < pixels.size(); i += 4) {
    if (pixels[i] != 0) return true;
  }
  return false;
}

Result<Masks> plain_masks(Bytes block, const DibHeader& header, Bytes pixels) {
  constexpr uint32_t highest_byte = 0xFF000000;
  if (header.layout.bits == 16) return Masks{0x7C00, 0x3E0, 0x1F, 0};
  Masks masks = {0xFF0000, 0xFF00, 0xFF, 0};
  if (header.layout.bits == 24) return masks;
  // Only pixels of 32 bits get here. Headers from 56 bytes on can name the alpha mask, and then
  // zeros mean transparent; otherwise the fourth byte counts only if some pixel uses it.
  const uint32_t alpha = header.size >= 56 ? TRY(read_dib_u32(block, 52)) : 0;
  if (alpha != 0 && alpha != highest_byte) return unsupported();
  if (alpha != 0 || has_any_alpha(pixels)) masks[3] = highest_byte;
  return masks;
}

Result<Masks> given_masks(Bytes block, const DibHeader& header) {
  const bool needs_alpha = header.compression == BitmapLayout::MasksWithAlpha;
  // This header ends at byte 52, so the alpha mask would be read from the colours or pixels behind
  // it.
  if (header.size == 52 && needs_alpha) return incomplete();
  Masks masks = {TRY(read_dib_u32(block, 40)), TRY(read_dib_u32(block, 44)),
                 TRY(read_dib_u32(block, 48)), 0};
  // With a 40-byte header and three masks, byte 52 is no longer a mask, and alpha stays 0.
  if (header.size >= 56 || needs_alpha) masks[3] = TRY(read_dib_u32(block, 52));
  if (needs_alpha && masks[3] == 0) return incomplete();
  return masks;
}

Result<> classify_dib_layout(Bytes block, DibHeader& header, Bytes colors, Bytes pixels) {
  BitmapLayout& layout = header.layout;
  if (header.compression == BitmapLayout::Plain && layout.bits <= 8) {
    // The table's length is a multiple of 4, as dib_pixel_offset counted it. Entries hold blue,
    // green, red and a fourth byte that is ignored; each colour becomes opaque.
    for (size_t at = 0; at < colors.size(); at += 4)
      layout.palette.push_back({colors[at + 2], colors[at + 1], colors[at], 255});
    return {};
  }
  Masks masks;
  if (header.compression == BitmapLayout::Plain) {
    masks = TRY(plain_masks(block, header, pixels));
  } else {
    const bool has_masks = header.compression == BitmapLayout::Masks ||
                           header.compression == BitmapLayout::MasksWithAlpha;
    if (!has_masks || (layout.bits != 16 && layout.bits != 32)) return unsupported();
    masks = TRY(given_masks(block, header));
  }
  layout.channels = TRY(parse_channel_masks(masks, layout.bits));
  return {};
}

Result<ClipboardImage> write_dib_png(const BitmapLayout& layout, Bytes pixels) {
  CleanPngWriter writer(layout.width, layout.height, 1);
  std::vector<uint8_t> row(writer.row_size());
  for (uint32_t y = 0; y < layout.height; ++y) {
    if (!layout.convert(layout.row(pixels, y), row)) return incomplete();
    TRY(writer.add_row(row));
  }
  return writer.finish();
}

}  // namespace

Result<ClipboardImage> clipboard_image_from_dib(Bytes block) {
  DibHeader header = TRY(read_header(block));
  const uint64_t pixels_at = TRY(dib_pixel_offset(header));
  const uint64_t size = header.layout.size();
  // The order matters: `pixels_at` is compared first, so that the subtraction can't go below zero.
  // An image size of 0 means that none is given; any other must fit exactly. Bytes behind the
  // pixels are ignored.
  if (pixels_at > block.size() || (header.image_size != 0 && header.image_size != size) ||
      block.size() - pixels_at < size) {
    return incomplete();
  }
  const Bytes pixels = block.subspan(pixels_at, size);
  const size_t colors_at = length_with_masks(header);
  TRY(classify_dib_layout(block, header, block.subspan(colors_at, pixels_at - colors_at), pixels));
  return write_dib_png(header.layout, pixels);
}

}  // namespace platform
