// A shaped line: where each glyph of a text stands. Positions in the text are
// byte offsets, lengths are logical pixels.
#pragma once
#include <cstddef>
#include <optional>
#include <vector>

#include "vantor/values/font.h"

namespace vantor {

/// The font of the next `len` bytes of a text.
struct FontRun {
  size_t len = 0;
  FontId font_id;
  friend constexpr bool operator==(const FontRun&, const FontRun&) = default;
};

struct ShapedGlyph {
  GlyphId id;
  /// From the start of the line; x never decreases along it.
  Point position;
  /// Where the glyph's characters begin in the text.
  size_t index = 0;
  bool is_emoji = false;
};

struct ShapedRun {
  FontId font_id;
  std::vector<ShapedGlyph> glyphs;
};

struct LineLayout {
  float font_size = 0;
  float width = 0;
  /// Both measured away from the base line.
  float ascent = 0;
  float descent = 0;
  std::vector<ShapedRun> runs;
  /// Bytes of the text.
  size_t len = 0;

  /// The character at `x`; none behind the end of the line.
  std::optional<size_t> index_for_x(float x) const;
  float x_for_index(size_t index) const;
  /// The boundary between characters that is nearest to `x`.
  size_t closest_index_for_x(float x) const;
};

}  // namespace vantor
