// A rectangle as painters describe it: filled, bordered, with rounded corners.
#pragma once
#include <cstdint>

#include "vantor/values/color.h"
#include "vantor/values/geometry.h"

namespace vantor {

enum class BorderStyle : uint32_t { Solid, Dashed };

struct PaintQuad {
  Bounds bounds;
  Corners corner_radii;
  Background background;
  Edges border_widths;
  Hsla border_color;
  BorderStyle border_style = BorderStyle::Solid;

  PaintQuad scale_alpha(float factor) const {
    PaintQuad scaled = *this;
    scaled.background = background.scale_alpha(factor);
    scaled.border_color = border_color.scale_alpha(factor);
    return scaled;
  }
};

/// A plain filled rectangle.
inline PaintQuad fill(const Bounds& bounds, const Background& background) {
  return {.bounds = bounds, .background = background};
}

}  // namespace vantor
