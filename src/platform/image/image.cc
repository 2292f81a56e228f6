#include "platform/image/image.h"

#include <fmt/format.h>

#include "platform/image/codecs.h"

namespace platform {

base::Result<Pixels> decode_image(std::span<const uint8_t> file, ImageCodec codec) {
  switch (codec) {
    case ImageCodec::Png: return decode_png(file);
    case ImageCodec::Jpeg: return decode_jpeg(file);
    case ImageCodec::Gif: return decode_gif(file);
    case ImageCodec::Webp: return decode_webp(file);
    case ImageCodec::Tiff: return decode_tiff(file);
    case ImageCodec::Bmp: return decode_bmp(file);
  }
  std::unreachable();
}

base::Result<> check_size(uint64_t width, uint64_t height) {
  if (width == 0 || height == 0)
    return base::fail(base::ErrorKind::InvalidData, "the picture is empty");
  if (width > max_pixels / height) {
    return base::fail(base::ErrorKind::InvalidData,
                      fmt::format("a picture of {} x {} pixels is too large", width, height));
  }
  return {};
}

base::Result<Pixels> blank_pixels(uint64_t width, uint64_t height) {
  TRY(check_size(width, height));
  return Pixels{static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                std::vector<uint8_t>(width * height * 4)};
}

}  // namespace platform
