// Picture files as pixels, and pixels as a PNG file. For pictures from outside:
// a broken or cut file is an error, and so is one too large to be a picture that
// somebody looks at, before any memory is taken for it.
//
//   Pixels pixels = TRY(decode_image(bytes, ImageCodec::Jpeg));
//   std::vector<uint8_t> file = TRY(encode_png(pixels));
#pragma once
#include <cstdint>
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

enum class ImageCodec : uint8_t { Png, Jpeg, Gif, Webp, Tiff, Bmp };

/// The most pixels that a picture may have.
constexpr uint64_t max_pixels = 64 << 20;

/// Of a picture with several frames or pages, the first.
base::Result<Pixels> decode_image(std::span<const uint8_t> file, ImageCodec codec);

base::Result<std::vector<uint8_t>> encode_png(const Pixels& pixels);

}  // namespace platform
