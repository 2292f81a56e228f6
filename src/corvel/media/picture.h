// Pictures in the form in which they are shown.
#pragma once
#include <string>
#include <string_view>

#include "corvel/media/media_messages.h"
#include "platform/image/image.h"

namespace corvel {

inline constexpr platform::ImageLimits picture_limits{.memory = 512 << 20};

/// Half as wide and high; each pixel the mean of up to four.
MediaPixels halve(const MediaPixels& picture);
/// Halved until no side is longer than a graphics card can draw.
MediaPixels to_media_pixels(platform::Pixels pixels);
/// The picture in several sizes, for one that doesn't move.
MediaFrame still_frame(platform::Pixels pixels);

/// "Image  ·  1920 × 1280  ·  4.2 MiB (4321000 bytes)"
std::string describe_picture(std::string_view kind, const platform::Pixels& pixels,
                             uint64_t file_size);

}  // namespace corvel
