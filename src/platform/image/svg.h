// Drawings in SVG files.
#pragma once
#include "platform/image/image.h"

namespace platform {

/// Draws the file as large as fits into `width` x `height` pixels, in the middle. Nothing that
/// the file refers to is read.
///
/// The library that does it is loaded with the first drawing: a start without one doesn't pay
/// for it.
base::Result<Pixels> draw_svg(std::span<const uint8_t> file, uint32_t width, uint32_t height);

}  // namespace platform
