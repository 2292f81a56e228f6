// A camera that is held upright still writes its pixels across, and only notes how it was held.
#pragma once
#include <cstdint>
#include <span>

#include "platform/image/image.h"

namespace platform {

/// What a JPEG file notes of it: 1 to 8, as EXIF counts them; 1, the usual way, for anything else.
uint8_t held_orientation(std::span<const uint8_t> jpeg);

/// The picture as it was seen.
Pixels make_upright(Pixels pixels, uint8_t orientation);

}  // namespace platform
