// Icons of Windows: the same picture in several sizes, each a PNG or a bitmap.
#include <algorithm>

#include "platform/image/codecs.h"

namespace platform {
namespace {

std::unexpected<base::Error> ico_failure(const char* text) {
  return base::fail(base::ErrorKind::InvalidData, std::string("ICO: ") + text);
}

/// A bitmap without a file's header. Half of its height are rows with a bit for each pixel that
/// is transparent.
base::Result<Pixels> decode_icon_bitmap(FileBytes bytes, const ImageLimits& limits) {
  auto [layout, header_size, has_runs] = TRY(read_bmp_header(bytes));
  if (has_runs) return ico_failure("compressed bitmaps are not supported");
  // The header counts the colour rows and the mask rows together: an icon 32 pixels high says 64.
  layout.height /= 2;
  // With 32 bits and no alpha channel declared, the top byte may be alpha or mere filling. It is
  // read as alpha first, and is_seen() decides below.
  const bool may_have_alpha = layout.bits == 32 && layout.channels[3].maximum == 0;
  if (may_have_alpha) layout.channels[3] = ChannelMask(0xFF000000);
  TRY(check_size(layout.width, layout.height, limits));
  const BitmapLayout mask{.width = layout.width, .height = layout.height, .bits = 1};
  // The header size is compared first, so the subtraction can't wrap around.
  if (bytes.size() < header_size || bytes.size() - header_size < layout.size())
    return ico_failure("the file is incomplete");
  const FileBytes colors = bytes.subspan(header_size), masks = colors.subspan(layout.size());

  Pixels pixels = TRY(blank_pixels(layout.width, layout.height, limits));
  const size_t row_size = size_t{4} * layout.width;
  for (uint32_t y = 0; y < layout.height; ++y)
    layout.convert(layout.row(colors, y), std::span(pixels.rgba).subspan(y * row_size, row_size));
  auto is_seen = [&] {
    for (size_t at = 3; at < pixels.rgba.size(); at += 4) {
      if (pixels.rgba[at] != 0) return true;
    }
    return false;
  };
  // If the top byte is 0 in all pixels, it can't have been meant as alpha, and the mask decides
  // instead. A missing or cut mask is no error; the pixels then stay as converted.
  if ((may_have_alpha && is_seen()) || masks.size() < mask.size()) return pixels;
  for (uint32_t y = 0; y < layout.height; ++y) {
    const FileBytes row = mask.row(masks, y);
    // The highest bit is the leftmost pixel: for x = 10 it is byte 1, shifted by 2, which tests
    // its bit 0x20. A set bit means transparent.
    for (uint32_t x = 0; x < layout.width; ++x)
      pixels.rgba[y * row_size + x * 4 + 3] = (row[x / 8] << x % 8 & 0x80) != 0 ? 0 : 255;
  }
  return pixels;
}

}  // namespace

// Walks the whole directory and keeps the widest entry. One entry that reaches beyond the file
// fails the icon, even if another would have been chosen.
base::Result<Pixels> decode_ico(FileBytes file, const ImageLimits& limits) {
  constexpr size_t header_size = 6, entry_size = 16;
  if (file.size() < header_size) return ico_failure("the file is incomplete");
  const size_t count = little_endian(file.subspan(4, 2));
  FileBytes best;
  uint32_t best_size = 0;
  for (size_t index = 0; index < count; ++index) {
    const size_t at = header_size + index * entry_size;
    if (file.size() < at + entry_size) return ico_failure("the file is incomplete");
    const FileBytes entry = file.subspan(at, entry_size);
    // 0 stands for 256. Of two with the same size, the one with more colours has more bytes.
    const uint32_t width = entry[0] == 0 ? 256 : entry[0];
    const uint32_t size = little_endian(entry.subspan(8, 4)),
                   start = little_endian(entry.subspan(12, 4));
    // `start` is checked first, so that the subtraction can't wrap around.
    if (start > file.size() || file.size() - start < size)
      return ico_failure("the file is incomplete");
    // Of widths 16, 32 and 32 with 900, 1000 and 4000 bytes, the third wins; a full tie keeps the
    // earlier entry.
    if (width < best_size || (width == best_size && size <= best.size())) continue;
    best = file.subspan(start, size);
    best_size = width;
  }
  if (best.empty()) return ico_failure("there is no picture in the file");
  // The directory isn't asked for the kind: the picture's own first bytes tell a PNG, and anything
  // else is read as a bitmap.
  return recognize_image(best) == ImageCodec::Png ? decode_png(best, limits)
                                                  : decode_icon_bitmap(best, limits);
}

}  // namespace platform
