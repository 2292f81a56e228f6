/*
 * Draws formulas and judges them by the coverage bytes of the picture, found at row * width +
 * column, not by comparing with stored images. Margins, fraction lines and tall brackets are
 * checked this way, as rows or columns that must be blank, full or evenly dark. The remaining
 * tests only ask whether a source gives a picture, which covers refusals, size limits and deep
 * nesting.
 */
#include "math/typesetter.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "testing/repeated.h"

namespace math {
namespace {

using ::testing::repeated;

TEST(Typesetter, LeavesAMarginAndStandsOnTheBaseLine) {
  Typesetter typesetter;
  auto row_is_blank = [](const FormulaPicture& picture, uint32_t row) {
    auto first = picture.pixels.begin() + row * picture.width;
    return std::all_of(first, first + picture.width, [](uint8_t pixel) { return pixel == 0; });
  };
  for (float font_px : {11.0f, 14.0f, 21.0f}) {
    const FormulaPicture picture = typesetter.draw("1", {.font_px = font_px}).value();
    ASSERT_EQ(picture.pixels.size(), picture.width * picture.height);
    // A "1" has nothing below the base line, so only the margin of 2 follows it. The last inked
    // row is then baseline - 1, which is height - 3.
    EXPECT_EQ(picture.height, picture.baseline + 2) << font_px;
    EXPECT_TRUE(row_is_blank(picture, 0) && row_is_blank(picture, 1));
    EXPECT_TRUE(row_is_blank(picture, picture.height - 1));
    EXPECT_FALSE(row_is_blank(picture, 2)) << font_px;
    EXPECT_FALSE(row_is_blank(picture, picture.height - 3)) << font_px;
  }
}

TEST(Typesetter, DrawsLinesSharply) {
  const FormulaPicture picture = Typesetter().draw("\\frac{x}{y}", {.is_display = true}).value();
  // Somewhere below the middle of the letters there is a full row between two blank ones.
  auto pixel = [&](uint32_t row) {
    return picture.pixels[row * picture.width + picture.width / 2];
  };
  int full = 0;
  // The bounds keep row - 1 and row + 1 inside the picture. A line smeared over two rows has no
  // row of 255 with blank neighbours, so it would count as 0.
  for (uint32_t row = 1; row + 1 < picture.height; ++row)
    full += pixel(row) == 255 && pixel(row - 1) == 0 && pixel(row + 1) == 0;
  EXPECT_EQ(full, 1);
}

TEST(Typesetter, PutsTallBracketsTogetherWithoutSeams) {
  std::string tall = "x";
  // Each round puts the last result into the numerator of a new fraction, which gives the brackets
  // six levels to span.
  for (int i = 0; i < 6; ++i) tall = "\\frac{" + tall + "}{x}";
  for (const char* delimiter : {"|", "[", "\\{"}) {
    const std::string source = "\\left" + std::string(delimiter) + tall + "\\right.";
    const FormulaPicture picture =
        Typesetter().draw(source, {.font_px = 15.3f, .is_display = true}).value();
    // The darkest column of its upright line, away from its ends and its middle.
    uint32_t best = 0;
    int most = 0;
    for (uint32_t x = 0; x < 15; ++x) {
      int sum = 0;
      for (uint32_t y = 0; y < picture.height; ++y) sum += picture.pixels[y * picture.width + x];
      if (sum > most) best = x, most = sum;
    }
    // The division comes first, so that the index begins at a whole row. A third of the way down
    // lies within the rows compared below, which stop 16 short of the middle, where a brace has
    // its point.
    const uint8_t usual = picture.pixels[picture.height / 3 * picture.width + best];
    for (uint32_t y = picture.height / 4; y < picture.height / 2 - 16; ++y)
      EXPECT_NEAR(picture.pixels[y * picture.width + best], usual, 16) << delimiter << " row " << y;
  }
}

TEST(Typesetter, RefusesWhatItCannotDraw) {
  Typesetter typesetter;
  for (const char* source : {"\\foo{x}", "a & b", "\\frac{a}", "\\left(x", " ", "{}", "漢"})
    EXPECT_FALSE(typesetter.draw(source, {})) << source;
  EXPECT_TRUE(typesetter.draw("\\text{kg·m}", {})) << "a dot that only formulas have";
  EXPECT_FALSE(typesetter.draw(std::string(2000, 'm'), {.font_px = 14})) << "too wide";
  EXPECT_FALSE(typesetter.draw(std::string(1000, 'm'), {.font_px = 256})) << "too large";
}

TEST(Typesetter, SurvivesNestedFormulas) {
  Typesetter typesetter;
  EXPECT_TRUE(typesetter.draw(repeated("\\sqrt ", 20) + "x", {.is_display = true}));
  EXPECT_FALSE(typesetter.draw(repeated("\\sqrt ", 80) + "x", {.is_display = true}))
      << "too many pieces";
  EXPECT_TRUE(typesetter.draw(repeated("x^{", 12) + "x" + repeated("}", 12), {}));
  EXPECT_TRUE(typesetter.draw(repeated("\\left(", 40) + "x" + repeated("\\right)", 40), {}));
  std::string deep = "x";
  // The first three rounds use the formula twice, so its letters go from 1 to 2, 4 and 8; the
  // other eight add one "y" each, for 16 in all. Doubling in all eleven would give 2048.
  for (int i = 0; i < 11; ++i) deep = "\\frac{" + deep + "}{" + (i < 3 ? deep : "y") + "}";
  EXPECT_TRUE(typesetter.draw(deep, {.font_px = 40, .is_display = true}));
}

}  // namespace
}  // namespace math
