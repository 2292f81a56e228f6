// Picture files as pixels, and pixels as a PNG file. For pictures from outside:
// a broken or cut file is an error, and so is one that is larger than allowed, before
// any memory is taken for it.
//
//   std::optional<ImageCodec> codec = recognize_image(bytes);
//   Pixels pixels = TRY(decode_image(bytes, *codec, {.width = 8192, .height = 8192}));
//   std::vector<uint8_t> file = TRY(encode_png(pixels));
#pragma once
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "base/result.h"

namespace platform {

/// Rows from the top, without gaps. Four bytes a pixel: red, green, blue and alpha,
/// the colours not multiplied by it.
struct Pixels {
  uint32_t width = 0;
  uint32_t height = 0;
  std::vector<uint8_t> rgba;
};

enum class ImageCodec : uint8_t { Png, Jpeg, Gif, Webp, Tiff, Bmp, Ico };

/// The format that the first bytes tell; none where they are of no picture.
std::optional<ImageCodec> recognize_image(std::span<const uint8_t> file);

/// How large a picture may be. The usual limits are those of one that somebody looks at.
struct ImageLimits {
  uint32_t width = std::numeric_limits<uint32_t>::max();
  uint32_t height = std::numeric_limits<uint32_t>::max();
  /// Bytes of all its pixels, four each. Some decoders take twice as much besides.
  uint64_t memory = 256 << 20;
};

/// Gives the first frame or page where a file has several, and the largest picture of an icon. The
/// error is of the kind `TooLarge` for a picture beyond the limits, `InvalidData` for a broken one.
base::Result<Pixels> decode_image(std::span<const uint8_t> file, ImageCodec codec,
                                  const ImageLimits& limits = {});

base::Result<std::vector<uint8_t>> encode_png(const Pixels& pixels);

}  // namespace platform
