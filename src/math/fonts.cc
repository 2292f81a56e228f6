/*
 * Opens font files on first use, keeps them for the life of the `Fonts` object, and measures
 * characters in em. The width comes from the font file, height and depth from the known metrics
 * where there are some.
 */
#include "math/fonts.h"

#include <algorithm>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/fatal.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "platform/text/embedded/math_fonts.h"

namespace math {

static std::span<const uint8_t> font_file(Font font) {
  // In the order of `Font`, whose value is the index. `Fallback` has no entry here, so it must be
  // dealt with before the lookup.
  constexpr std::string_view styles[] = {
      "Main-Regular",    "Main-Bold",         "Main-Italic",        "Main-BoldItalic",
      "Math-Italic",     "Math-BoldItalic",   "AMS-Regular",        "Caligraphic-Regular",
      "Fraktur-Regular", "SansSerif-Regular", "Typewriter-Regular", "Size1-Regular",
      "Size2-Regular",   "Size3-Regular",     "Size4-Regular",
  };
  if (font == Font::Fallback) return platform::text::embedded_fonts()[0];
  std::string name = "KaTeX_" + std::string(styles[std::to_underlying(font)]) + ".ttf";
  return platform::text::katex_font_file(name).value();
}

platform::text::FontFace& Fonts::face(Font font) {
  std::unique_ptr<platform::text::FontFace>& face = faces_[std::to_underlying(font)];
  if (!face) face = platform::text::FontFace::open(platform::text::borrow_font(font_file(font)), 0);
  if (!face) base::fatal("font {} for formulas can't be opened", std::to_underlying(font));
  return *face;
}

CharSize Fonts::measure(Font font, char32_t character) {
  const platform::text::FontFace& file = face(font);
  const uint32_t glyph = file.glyph_for_char(character);
  const auto em = static_cast<float>(file.metrics().units_per_em);
  const float width = file.advance(glyph) / em;
  if (const CharMetrics* known = find_char(font, character))
    return {width, known->height, known->depth, known->italic, known->skew};
  // Without metrics the outline decides, and italic and skew stay 0. Ink from -200 to 500 with
  // 1000 units per em gives height 0.5 and depth 0.2.
  const platform::text::InkBox ink = file.ink_box(glyph);
  return {.width = width,
          .height = std::max(ink.bottom + ink.height, 0.0f) / em,
          .depth = std::max(-ink.bottom, 0.0f) / em};
}

}  // namespace math
