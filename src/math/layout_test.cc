/*
 * Compares laid out formulas with sizes listed in a file, and checks widths, the place of a root's
 * index and the rounding to pixels. The formulas are parsed from their source first, so a failure
 * can also come from the parser. Where no pixel size is given nothing is rounded, so lengths can
 * be compared in em.
 */
#include "math/layout.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>

#include "math/parser.h"

namespace math {
namespace {

TEST(Layout, GivesFormulasTheSizesThatTexWould) {
  std::ifstream file(FORMULA_SIZES);
  ASSERT_TRUE(file) << "can't read " << FORMULA_SIZES;
  Fonts fonts;
  float height = 0, depth = 0, text_height = 0, text_depth = 0;
  int count = 0;
  // An entry is four numbers, for display and for text, and then the formula up to the end of its
  // line. Reading stops at the first entry whose numbers can't be read, so the count below shows
  // whether the list was cut short.
  for (std::string formula; file >> height >> depth >> text_height >> text_depth; ++count) {
    std::getline(file >> std::ws, formula);
    std::optional<Row> row = parse_formula(formula);
    ASSERT_TRUE(row) << formula;
    const Box display = lay_out(*row, Level::Display, fonts);
    const Box text = lay_out(*row, Level::Text, fonts);
    constexpr float little = 0.004f;
    EXPECT_NEAR(display.height, height, little) << formula;
    EXPECT_NEAR(display.depth, depth, little) << formula;
    EXPECT_NEAR(text.height, text_height, little) << formula;
    EXPECT_NEAR(text.depth, text_depth, little) << formula;
  }
  EXPECT_GT(count, 80);
}

TEST(Layout, PutsSpaceWhereOperatorsHaveTwoSides) {
  auto width = [](std::string_view formula) {
    Fonts fonts;
    return lay_out(parse_formula(formula).value(), Level::Text, fonts).width;
  };
  // Alone, the sign has no operands and counts as an ordinary one, so this width has no space in
  // it.
  const float minus = width("-");
  const float x = width("x");
  struct Case {
    const char* formula;
    float width;
  };
  // A unit is an 18th of an em.
  const Case cases[] = {
      {"x-x", x + minus + x + 8.0f / 18},
      {"-x", minus + x},
      {"(-x)", width("(") + minus + x + width(")")},
      {"x-", x + minus},
      {"x=-x", x + width("=") + minus + x + 10.0f / 18},
      {"x\\,x", x + x + 3.0f / 18},
      {"x{-}x", x + minus + x},
  };
  for (const Case& c : cases) EXPECT_NEAR(width(c.formula), c.width, 0.001f) << c.formula;
}

TEST(Layout, LeavesLessSpaceBeforeAModulusInText) {
  Fonts fonts;
  const Row row = parse_formula("a \\pmod{n}").value();
  // Letters are equally large in both levels, so the difference comes from the space alone.
  EXPECT_NEAR(lay_out(row, Level::Display, fonts).width - lay_out(row, Level::Text, fonts).width,
              10.0f / 18, 0.001f);
}

TEST(Layout, PutsTheIndexOfARootIntoItsBend) {
  Fonts fonts;
  for (const char* formula : {"\\sqrt[3]{x}", "\\sqrt[n+1]{x}"}) {
    const Box root = lay_out(parse_formula(formula).value(), Level::Text, fonts);
    // The layout adds the index before the root itself, so the first piece belongs to the index.
    EXPECT_GE(root.pieces[0].x, 5.0f / 18) << formula << ": away from what stands before it";
  }
}

TEST(Layout, PutsEverythingOnWholeRowsOfPixels) {
  Fonts fonts;
  constexpr float font_px = 13;
  const Row row = parse_formula("\\frac{x^2}{\\sqrt{y}}_i + \\overline{z} + \\sum_{i}^n").value();
  for (const Piece& piece : lay_out(row, Level::Display, fonts, font_px).pieces) {
    auto* glyph = std::get_if<Glyph>(&piece.shape);
    if (glyph && glyph->character == U'√') continue;  // hangs from the line above it
    // For a glyph this is the base line, for a bar its lower edge.
    const float y = piece.y * font_px;
    EXPECT_NEAR(y, std::round(y), 0.01f) << piece.x;
  }
}

}  // namespace
}  // namespace math
