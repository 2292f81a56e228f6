/*
 * Turns horizontal positions into byte offsets and back by walking the glyphs, relying on their x
 * never decreasing along the line.
 */
#include "vantor/values/line_layout.h"

#include <ranges>

namespace vantor {

std::optional<size_t> LineLayout::index_for_x(float x) const {
  if (!total_less(x, width)) return std::nullopt;
  for (const ShapedRun& run : runs | std::views::reverse) {
    for (const ShapedGlyph& glyph : run.glyphs | std::views::reverse) {
      if (!total_less(x, glyph.position.x)) return glyph.index;
    }
  }
  // Left of the first glyph, or a line without glyphs.
  return 0;
}

float LineLayout::x_for_index(size_t index) const {
  for (const ShapedRun& run : runs) {
    for (const ShapedGlyph& glyph : run.glyphs) {
      if (glyph.index >= index) return glyph.position.x;
    }
  }
  return width;
}

size_t LineLayout::closest_index_for_x(float x) const {
  size_t before = 0;
  float before_x = 0;
  for (const ShapedRun& run : runs) {
    for (const ShapedGlyph& glyph : run.glyphs) {
      float glyph_x = glyph.position.x;
      // A tie goes to the earlier boundary: between glyphs at 10 and 20, x = 15 compares 5 < 5 and
      // keeps the first.
      if (!total_less(glyph_x, x)) return glyph_x - x < x - before_x ? glyph.index : before;
      before = glyph.index;
      before_x = glyph_x;
    }
  }
  if (len == 1) return x > width / 2 ? 1 : 0;
  return len;
}

}  // namespace vantor
