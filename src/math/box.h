// A part of a formula that has found its size: where each of its pieces is drawn. Lengths are in em
// of the text around the formula, counted from the left end of the part's base line, y upwards.
#pragma once
#include <algorithm>
#include <utility>
#include <variant>
#include <vector>

#include "math/font_metrics.h"

namespace math {

struct Glyph {
  Font font = Font::Main;
  char32_t character = 0;
  float size = 1;
};
/// A filled rectangle, from its lower left corner.
struct Bar {
  float width = 0;
  float height = 0;
};

struct Piece {
  float x = 0;
  float y = 0;
  std::variant<Glyph, Bar> shape;
};

struct Box {
  float width = 0;
  float height = 0;  // above the base line
  float depth = 0;   // below it
  /// A part of the width that a subscript doesn't keep clear of.
  float italic = 0;
  /// How far right of the middle an accent stands.
  float skew = 0;
  /// A single character: its scripts stand at the same height whatever its own.
  bool is_character = false;
  std::vector<Piece> pieces;

  void raise(float y) {
    height += y;
    depth -= y;
    for (Piece& piece : pieces) piece.y += y;
  }
  /// Puts a part into the box, which grows in height and depth as it has to, but not in width.
  void add(Box part, float x, float y = 0) {
    part.raise(y);
    height = std::max(height, part.height);
    depth = std::max(depth, part.depth);
    for (Piece& piece : part.pieces) {
      piece.x += x;
      pieces.push_back(piece);
    }
  }
  /// Puts a part behind all that is there already.
  void append(Box part) {
    const float right = width + part.width;
    add(std::move(part), width);
    width = right;
  }
};

}  // namespace math
