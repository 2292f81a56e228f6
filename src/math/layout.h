// Gives the parts of a formula their sizes and places, by the rules of TeX.
#pragma once
#include "math/box.h"
#include "math/fonts.h"
#include "math/formula_tree.h"

namespace math {

/// `font_px` is how many pixels an em has: with 0 nothing is rounded.
Box lay_out(const Row& formula, Level level, Fonts& fonts, float font_px = 0);

/// How large the letters of a level are.
constexpr float size_of(Level level) {
  return level == Level::ScriptScript ? 0.5f : level == Level::Script ? 0.7f : 1;
}

}  // namespace math
