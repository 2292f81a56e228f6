/*
 * Recognizes a picture by its bytes, decodes it and sends the viewer a line of text, then a frame
 * that holds it in several sizes. Decoded RGBA becomes BGRA in place, and halve() makes both the
 * cut to a drawable size and the chain of smaller copies, each from the one before. GIF and WebP
 * leave for play_animation() before anything is decoded here.
 */
#include "corvel/media/picture.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "corvel/files/file_class.h"
#include "corvel/media/open_media.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using platform::ImageCodec;

// ---- Pixels ----

MediaPixels halve(const MediaPixels& picture) {
  MediaPixels half{std::max(picture.width / 2, 1u), std::max(picture.height / 2, 1u), {}};
  half.bgra.resize(size_t{4} * half.width * half.height);
  // With a single column or row the offset is 0, so the same pixel counts twice instead of a read
  // past the edge. The last column of an odd width is left out: 5 becomes 2.
  const size_t right = picture.width > 1 ? 4 : 0;
  const size_t below = picture.height > 1 ? size_t{4} * picture.width : 0;
  uint8_t* to = half.bgra.data();
  for (uint32_t y = 0; y < half.height; ++y) {
    const uint8_t* from = &picture.bgra[size_t{8} * picture.width * y];
    for (uint32_t x = 0; x < half.width; ++x, from += 8, to += 4) {
      const uint8_t* four[] = {from, from + right, from + below, from + below + right};
      // What can't be seen has no colour.
      const uint32_t alpha = uint32_t{four[0][3]} + four[1][3] + four[2][3] + four[3][3];
      for (size_t c = 0; c < 3 && alpha > 0; ++c) {
        // Colours are weighted by alpha, and starting at half of alpha rounds. One opaque white
        // pixel among three invisible ones stays white, with an alpha of (255 + 2) / 4 = 64.
        uint32_t sum = alpha / 2;
        for (const uint8_t* pixel : four) sum += uint32_t{pixel[c]} * pixel[3];
        to[c] = static_cast<uint8_t>(sum / alpha);
      }
      to[3] = static_cast<uint8_t>((alpha + 2) / 4);
    }
  }
  return half;
}

MediaPixels to_media_pixels(platform::Pixels pixels) {
  for (size_t at = 0; at < pixels.rgba.size(); at += 4)
    std::swap(pixels.rgba[at], pixels.rgba[at + 2]);
  MediaPixels picture{pixels.width, pixels.height, std::move(pixels.rgba)};
  constexpr uint32_t largest = 16'384;
  while (std::max(picture.width, picture.height) > largest) picture = halve(picture);
  return picture;
}

MediaFrame still_frame(platform::Pixels pixels) {
  constexpr uint32_t smallest = 256;
  MediaFrame frame;
  frame.sizes.push_back(to_media_pixels(std::move(pixels)));
  // 1000 × 600 is followed by 500 × 300 and 250 × 150, then it stops: the largest comes first.
  while (std::max(frame.sizes.back().width, frame.sizes.back().height) > smallest)
    frame.sizes.push_back(halve(frame.sizes.back()));
  return frame;
}

// ---- Pictures ----

std::string describe_picture(std::string_view kind, const platform::Pixels& pixels,
                             uint64_t file_size) {
  return fmt::format("{}  ·  {} × {}  ·  {}", kind, pixels.width, pixels.height,
                     format_file_size(file_size));
}

Result<> play_picture(const MediaSource& source, ViewerChannels viewer) {
  const std::string_view bytes = source.input.bytes;
  const std::span file(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  const std::optional<ImageCodec> codec = platform::recognize_image(file);
  if (!codec) {
    return base::fail(ErrorKind::InvalidData,
                      "Image format not recognized: no known picture begins like this file.");
  }
  if (codec == ImageCodec::Gif || codec == ImageCodec::Webp)
    return play_animation(source, *codec, std::move(viewer));
  auto pixels = platform::decode_image(file, *codec, picture_limits);
  if (!pixels) {
    return base::fail(pixels.error().kind, "Image could not be decoded: " + pixels.error().text);
  }
  // The text needs the decoded size, so it is made before still_frame() takes the pixels.
  TRY(send_viewer_event(viewer, MediaInfo{describe_picture("Image", *pixels, source.size), false}));
  return send_viewer_event(viewer, still_frame(*std::move(pixels)));
}

}  // namespace corvel
