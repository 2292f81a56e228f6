// A formula as a picture:
//
//   math::Typesetter typesetter;
//   if (auto picture = typesetter.draw("\\frac{a}{b}", {.font_px = 14, .is_display = true})) ...
//
// Sources that are no formula give none; nobody is told why, for what looks like a formula and is
// none has to stay what it is. One thread at a time; a copy for each that needs one.
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "math/fonts.h"

namespace math {

struct FormulaLook {
  /// Pixels in an em.
  float font_px = 14;
  /// It has a line of its own, and room: its sums and fractions are larger.
  bool is_display = false;
};

struct FormulaPicture {
  /// Transparent on every side of what is drawn.
  static constexpr uint32_t margin = 2;

  uint32_t width = 0;
  uint32_t height = 0;
  /// How far below the top the base line is.
  uint32_t baseline = 0;
  /// One byte a pixel, row by row: how much of it is covered.
  std::vector<uint8_t> pixels;
};

class Typesetter {
 public:
  std::optional<FormulaPicture> draw(std::string_view source, const FormulaLook& look);

 private:
  Fonts fonts_;
};

}  // namespace math
