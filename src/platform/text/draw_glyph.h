// Glyphs as pixels.
#pragma once
#include <cstdint>
#include <vector>

#include "base/result.h"
#include "platform/text/font_face.h"

namespace platform::text {

/// Stands at (left, top) from the glyph's place on the base line, y downwards.
struct GlyphImage {
  int32_t left = 0;
  int32_t top = 0;
  int32_t width = 0;
  int32_t height = 0;
  /// Row by row without gaps.
  std::vector<uint8_t> pixels;
};

struct GlyphPlace {
  /// Pixels in an em.
  float size = 0;
  /// How far right of a whole pixel the glyph begins, from 0 to 1.
  float x = 0;
  /// How far below a whole pixel its base line is, likewise. Only without `fit_to_rows`.
  float y = 0;
  /// Moves the strokes that lie flat onto whole rows of pixels. Widths and places along the
  /// line stay what they are, so that text has its true spacing.
  bool fit_to_rows = true;
};

/// One byte a pixel: how much of it the glyph covers. A blank glyph has no size.
base::Result<GlyphImage> draw_glyph(const FontFace& face, uint32_t glyph, const GlyphPlace& place);

/// A glyph that is a picture in the font, in blue, green, red and alpha.
base::Result<GlyphImage> draw_color_picture(const FontFace& face, uint32_t glyph, float size);

}  // namespace platform::text
