/*
 * Recognizes picture files by their first bytes, hands them to the decoder for their format, and
 * holds the size checks that decoders share. The caller passes the codec on itself, so decoding
 * doesn't look at the signature again. The size checks work on the numbers alone, so they can
 * refuse a picture before memory is taken for it.
 */
#include "platform/image/image.h"

#include <fmt/format.h>

#include "platform/image/codecs.h"

namespace platform {

std::optional<ImageCodec> recognize_image(std::span<const uint8_t> file) {
  std::string_view bytes(reinterpret_cast<const char*>(file.data()), file.size());
  using namespace std::string_view_literals;
  // The `sv` suffix keeps the zeros inside these texts; as plain C strings, "MM\0*" would end
  // after "MM" and match far too much.
  constexpr std::pair<std::string_view, ImageCodec> starts[] = {
      {"\x89PNG\r\n\x1A\n"sv, ImageCodec::Png},
      {"\xFF\xD8\xFF"sv, ImageCodec::Jpeg},
      {"GIF87a"sv, ImageCodec::Gif},
      {"GIF89a"sv, ImageCodec::Gif},
      {"II*\0"sv, ImageCodec::Tiff},
      {"MM\0*"sv, ImageCodec::Tiff},
      {"II+\0"sv, ImageCodec::Tiff},
      {"MM\0+"sv, ImageCodec::Tiff},
  };
  for (const auto& [start, codec] : starts) {
    if (bytes.starts_with(start)) return codec;
  }
  // The tests below look at bytes up to number 17, and substr() throws when it starts beyond the
  // end.
  if (bytes.size() < 18) return std::nullopt;
  // Other kinds of files, such as WAV, are RIFF too; the name at byte 8 tells them apart.
  if (bytes.starts_with("RIFF") && bytes.substr(8, 4) == "WEBP") return ImageCodec::Webp;
  // Texts begin with these two letters, too, but don't go on with a small number.
  if (bytes.starts_with("\0\0\1\0"sv) && bytes[4] != 0 && bytes[5] == 0) return ImageCodec::Ico;
  // Bytes 14 to 17 are the length of the second header, lowest byte first, so three zeros mean a
  // length below 256.
  if (bytes.starts_with("BM") && bytes.substr(15, 3) == "\0\0\0"sv) return ImageCodec::Bmp;
  return std::nullopt;
}

base::Result<Pixels> decode_image(std::span<const uint8_t> file, ImageCodec codec,
                                  const ImageLimits& limits) {
  switch (codec) {
    case ImageCodec::Png: return decode_png(file, limits);
    case ImageCodec::Jpeg: return decode_jpeg(file, limits);
    case ImageCodec::Gif: return decode_gif(file, limits);
    case ImageCodec::Webp: return decode_webp(file, limits);
    case ImageCodec::Tiff: return decode_tiff(file, limits);
    case ImageCodec::Bmp: return decode_bmp(file, limits);
    case ImageCodec::Ico: return decode_ico(file, limits);
  }
  std::unreachable();
}

base::Result<std::unique_ptr<FrameReader>> open_frames(std::span<const uint8_t> file,
                                                       ImageCodec codec,
                                                       const ImageLimits& limits) {
  if (codec == ImageCodec::Gif) return open_gif_frames(file, limits);
  if (codec == ImageCodec::Webp) return open_webp_frames(file, limits);
  return base::fail(base::ErrorKind::InvalidData, "pictures of this kind have no frames");
}

base::Result<> check_size(uint64_t width, uint64_t height, const ImageLimits& limits) {
  if (width == 0 || height == 0)
    return base::fail(base::ErrorKind::InvalidData, "the picture is empty");
  // Divides instead of multiplying, which could overflow; the test above keeps `height` from being
  // 0. For 32 x 32, a memory of 4096 gives 4096 / 4 / 32 = 32 and passes, while 4095 gives 31 and
  // fails.
  if (width > limits.width || height > limits.height || width > limits.memory / 4 / height) {
    return base::fail(base::ErrorKind::TooLarge,
                      fmt::format("a picture of {} x {} pixels is too large", width, height));
  }
  return {};
}

base::Result<Pixels> blank_pixels(uint64_t width, uint64_t height, const ImageLimits& limits) {
  TRY(check_size(width, height, limits));
  // The check has bounded both sides by 32-bit limits, so the casts lose nothing.
  return Pixels{static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                std::vector<uint8_t>(width * height * 4)};
}

}  // namespace platform
