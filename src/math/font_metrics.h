// What TeX knows of the fonts for formulas, and their files don't say. Lengths are in em.
#pragma once
#include <cstdint>

namespace math {

enum class Font : uint8_t {
  Main,
  MainBold,
  MainItalic,
  MainBoldItalic,
  Math,  // the slanted letters of formulas
  MathBold,
  Ams,  // more symbols, and double-struck capitals
  Calligraphic,
  Fraktur,
  SansSerif,
  Typewriter,
  // Larger and larger delimiters; the first two also have the signs of sums and integrals.
  Size1,
  Size2,
  Size3,
  Size4,
  /// A font for letters that none of the others has. There are no metrics of it.
  Fallback,
};

struct CharMetrics {
  char32_t character = 0;
  float depth = 0;   // below the base line
  float height = 0;  // above it
  /// How far the upper end leans out to the right.
  float italic = 0;
  /// How far right of the middle an accent stands.
  float skew = 0;
};
/// Null where the font doesn't have the character.
const CharMetrics* find_char(Font font, char32_t character);

/// How large the parts of a formula are. The first ones get smaller until there is no smaller one.
enum class Level : uint8_t { Display, Text, Script, ScriptScript };

/// The distances between parts, named as in the TeXbook, where its appendix G explains them.
struct MathConstants {
  float x_height = 0;
  /// 18 units of the spaces between signs.
  float quad = 0;
  /// The middle of signs like "+", where fraction lines are.
  float axis = 0;
  float rule = 0;  // how thick a line is
  float num1 = 0, num2 = 0, num3 = 0;
  float denom1 = 0, denom2 = 0;
  float sup1 = 0, sup2 = 0, sup3 = 0;
  float sub1 = 0, sub2 = 0;
  float sup_drop = 0, sub_drop = 0;
  float delim1 = 0, delim2 = 0;
  // The distances around the limits of a sum.
  float upper_gap = 0, lower_gap = 0;
  float upper_rise = 0, lower_drop = 0;
  float outer_gap = 0;
};
/// The distances of a level, in em of the text around the formula.
const MathConstants& math_constants(Level level);

}  // namespace math
