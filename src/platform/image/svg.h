// Drawings in SVG files, as masks: their shapes count, not their colours.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "base/result.h"

namespace platform {

/// Draws the file as large as fits into `width` x `height` pixels, in the middle. One byte a
/// pixel, row by row: how much of it is covered. Nothing that the file refers to is read.
///
/// The library that does it is loaded with the first drawing: a start without one doesn't pay
/// for it.
base::Result<std::vector<uint8_t>> draw_svg(std::span<const uint8_t> file, uint32_t width,
                                            uint32_t height);

}  // namespace platform
