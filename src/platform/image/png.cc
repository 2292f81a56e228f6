#include <png.h>

#include "base/fatal.h"
#include "platform/image/codecs.h"

namespace platform {
namespace {

/// libpng's plain interface, which reports errors in `message`.
struct PngImage : png_image {
  PngImage() : png_image{} { version = PNG_IMAGE_VERSION; }
  ~PngImage() { png_image_free(this); }
  PngImage(const PngImage&) = delete;
  PngImage& operator=(const PngImage&) = delete;

  std::unexpected<base::Error> failure() const {
    return base::fail(base::ErrorKind::InvalidData, std::string("PNG: ") + message);
  }
};

}  // namespace

base::Result<Pixels> decode_png(FileBytes file, const ImageLimits& limits) {
  // Before the library sees it: more than a million pixels a side are a broken file to it.
  constexpr size_t size_at = 16;
  if (recognize_image(file) == ImageCodec::Png && file.size() >= size_at + 8) {
    const uint8_t* size = &file[size_at];
    TRY(check_size(png_get_uint_32(size), png_get_uint_32(size + 4), limits));
  }
  PngImage image;
  if (!png_image_begin_read_from_memory(&image, file.data(), file.size())) return image.failure();
  Pixels pixels = TRY(blank_pixels(image.width, image.height, limits));
  image.format = PNG_FORMAT_RGBA;
  if (!png_image_finish_read(&image, nullptr, pixels.rgba.data(), 0, nullptr))
    return image.failure();
  return pixels;
}

base::Result<std::vector<uint8_t>> encode_png(const Pixels& pixels) {
  TRY(check_size(pixels.width, pixels.height, {}));
  if (pixels.rgba.size() != size_t{4} * pixels.width * pixels.height)
    base::fatal("{} bytes for {} x {} pixels", pixels.rgba.size(), pixels.width, pixels.height);
  PngImage image;
  image.width = pixels.width;
  image.height = pixels.height;
  image.format = PNG_FORMAT_RGBA;
  // Somebody waits for it: a photo takes a quarter of the time and a third more bytes.
  image.flags = PNG_IMAGE_FLAG_FAST;
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::vector<uint8_t> file(size);
  if (!png_image_write_to_memory(&image, file.data(), &size, 0, pixels.rgba.data(), 0, nullptr))
    return image.failure();
  file.resize(size);
  file.shrink_to_fit();
  return file;
}

}  // namespace platform
