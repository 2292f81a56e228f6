// The decoders behind decode_image(), one a file, and what they share.
#pragma once
#include "platform/image/bitmap.h"
#include "platform/image/frames.h"

namespace platform {

using FileBytes = std::span<const uint8_t>;

base::Result<Pixels> decode_png(FileBytes file, const ImageLimits& limits);
base::Result<Pixels> decode_jpeg(FileBytes file, const ImageLimits& limits);
base::Result<Pixels> decode_gif(FileBytes file, const ImageLimits& limits);
base::Result<Pixels> decode_webp(FileBytes file, const ImageLimits& limits);
base::Result<Pixels> decode_tiff(FileBytes file, const ImageLimits& limits);
base::Result<Pixels> decode_bmp(FileBytes file, const ImageLimits& limits);
base::Result<Pixels> decode_ico(FileBytes file, const ImageLimits& limits);

base::Result<std::unique_ptr<FrameReader>> open_gif_frames(FileBytes file,
                                                           const ImageLimits& limits);
base::Result<std::unique_ptr<FrameReader>> open_webp_frames(FileBytes file,
                                                            const ImageLimits& limits);

struct BmpHeader {
  BitmapLayout layout;
  /// The bytes of the header and of the colours behind it.
  size_t size = 0;
  /// Equal pixels stand together, with their number before them.
  bool has_runs = false;
};
/// What follows the file's own header; an icon has only this.
base::Result<BmpHeader> read_bmp_header(FileBytes bytes);

/// Fails where a picture has no pixels or too many.
base::Result<> check_size(uint64_t width, uint64_t height, const ImageLimits& limits);

/// Transparent pixels to decode into, if the size is allowed.
base::Result<Pixels> blank_pixels(uint64_t width, uint64_t height, const ImageLimits& limits);

}  // namespace platform
