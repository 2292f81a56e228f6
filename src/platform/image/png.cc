#include <png.h>

#include <cstring>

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

/// The library takes memory for a remark before the picture as soon as it knows its length.
base::Result<> check_remarks(FileBytes file) {
  constexpr size_t signature = 8, length_and_name = 8, checksum = 4;
  for (size_t at = signature; at + length_and_name <= file.size();) {
    if (std::memcmp(&file[at + 4], "IDAT", 4) == 0) break;
    const uint32_t length = png_get_uint_32(&file[at]);
    at += length_and_name;
    if (length > file.size() - at)
      return base::fail(base::ErrorKind::InvalidData, "PNG: a part is longer than the file");
    at += length + checksum;
  }
  return {};
}

}  // namespace

base::Result<Pixels> decode_png(FileBytes file, const ImageLimits& limits) {
  // Before the library sees it: more than a million pixels a side are a broken file to it.
  constexpr size_t size_at = 16;
  if (recognize_image(file) == ImageCodec::Png && file.size() >= size_at + 8) {
    const uint8_t* size = &file[size_at];
    TRY(check_size(png_get_uint_32(size), png_get_uint_32(size + 4), limits));
  }
  TRY(check_remarks(file));
  PngImage image;
  if (!png_image_begin_read_from_memory(&image, file.data(), file.size())) return image.failure();
  // With 16 bits a channel it would take the colours for linear, unless the file says otherwise.
  image.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;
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
