#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "platform/text/draw_glyph.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "platform/text/font_catalog.h"
#include "platform/text/system_fonts.h"

namespace platform::text {
namespace {

using testing::ElementsAre;

struct Fonts : testing::Test {
  FontCatalog embedded;
  Fonts() {
    for (std::span<const uint8_t> font : embedded_fonts())
      EXPECT_TRUE(embedded.add(borrow_font(font)));
  }
  FontFace& hack(FaceStyle style = {}) { return *embedded.find("Corvel Embedded Mono H", style); }
};

// ---- Finding ----

TEST_F(Fonts, carry_names_of_our_own) {
  EXPECT_THAT(embedded.families(), ElementsAre("Corvel Embedded Mono H", "Corvel Embedded Mono F"));
  EXPECT_EQ(embedded.find("corvel embedded mono h", {}), &hack());
  EXPECT_EQ(embedded.find("Hack", {}), nullptr);
  EXPECT_FALSE(embedded.add(keep_font({'n', 'o', ' ', 'f', 'o', 'n', 't'})));
  EXPECT_FALSE(embedded.add(keep_font({})));
}

TEST_F(Fonts, imitate_only_the_styles_that_a_family_lacks) {
  EXPECT_EQ(hack().imitation(), Imitation{});
  EXPECT_EQ(hack({.weight = 700}).imitation(), Imitation{});
  EXPECT_NE(&hack({.weight = 700}), &hack());
  EXPECT_EQ(&hack({.weight = 300}), &hack());
  EXPECT_EQ(hack({.weight = 700, .italic = true}).imitation(), (Imitation{.italic = true}));
}

TEST_F(Fonts, measure_in_their_own_units) {
  const FontFace& face = hack();
  EXPECT_TRUE(face.is_fixed_pitch());
  EXPECT_EQ(face.metrics().units_per_em, 2048u);
  EXPECT_EQ(face.advance(face.glyph_for_char('i')), 1233);
  EXPECT_GT(face.metrics().ascent, face.metrics().cap_height);
  EXPECT_GT(face.metrics().cap_height, face.metrics().x_height);
  EXPECT_LT(face.metrics().descent, 0);
  EXPECT_EQ(face.ink_box(face.glyph_for_char(' ')).width, 0);
  EXPECT_LT(face.ink_box(face.glyph_for_char('g')).bottom, 0);
  EXPECT_EQ(face.glyph_for_char(U'漢'), 0u);
}

TEST(SystemFonts, have_no_substitute_for_an_unknown_family) {
  SystemFonts system;
  EXPECT_EQ(system.find("No Such Family", {}), nullptr);
  EXPECT_FALSE(system.refresh());
  ASSERT_FALSE(system.families().empty());
  EXPECT_NE(system.find(system.families()[0], {}), nullptr);
}

TEST(SystemFonts, have_a_face_for_characters_that_a_font_lacks) {
  SystemFonts system;
  FontFace* han = system.find_for_char(U'漢', {}, true, false);
  FontFace* smile = system.find_for_char(U'😀', {}, true, true);
  ASSERT_TRUE(han && smile);
  EXPECT_NE(han->glyph_for_char(U'漢'), 0u);
  EXPECT_TRUE(smile->is_color());
  EXPECT_TRUE(smile->has_color(smile->glyph_for_char(U'😀')));
  EXPECT_EQ(system.find_for_char(0xE5555, {}, true, false), nullptr);
}

// ---- Drawing ----

/// The middle of a glyph's darkness, from its place on the base line.
float middle(const GlyphImage& image) {
  float sum = 0;
  float weight = 0;
  for (size_t i = 0; i < image.pixels.size(); ++i) {
    auto column = static_cast<float>(i % static_cast<size_t>(image.width));
    sum += image.pixels[i] * (static_cast<float>(image.left) + column + 0.5f);
    weight += image.pixels[i];
  }
  return sum / weight;
}
int darkness(const GlyphImage& image) {
  return std::accumulate(image.pixels.begin(), image.pixels.end(), 0);
}

TEST_F(Fonts, draw_glyphs_between_the_pixels) {
  const FontFace& face = hack();
  uint32_t glyph = face.glyph_for_char('i');
  float at_zero = middle(draw_glyph(face, glyph, {.size = 13}).value());
  for (float x : {0.25f, 0.5f, 0.75f})
    EXPECT_NEAR(middle(draw_glyph(face, glyph, {.size = 13, .x = x}).value()), at_zero + x, 0.05f);
}

TEST_F(Fonts, put_flat_strokes_onto_whole_rows) {
  const FontFace& face = hack();
  uint32_t glyph = face.glyph_for_char('z');
  // Pixels of the top row: the bar of the letter is full where it is fitted.
  auto top_row = [&](bool fit) {
    GlyphImage image = draw_glyph(face, glyph, {.size = 13, .fit_to_rows = fit}).value();
    return *std::max_element(image.pixels.begin(), image.pixels.begin() + image.width);
  };
  EXPECT_GT(top_row(true), 240);
  EXPECT_LT(top_row(false), 200);
}

TEST_F(Fonts, draw_imitated_styles) {
  uint32_t glyph = hack().glyph_for_char('|');
  GlyphPlace place{.size = 32};
  GlyphImage upright = draw_glyph(hack(), glyph, place).value();
  GlyphImage leaning = draw_glyph(hack({.italic = true}), glyph, place).value();
  EXPECT_GT(leaning.width, upright.width + 2);
  EXPECT_NEAR(darkness(leaning), darkness(upright), darkness(upright) * 0.02);

  std::unique_ptr<FontFace> bold =
      FontFace::open(borrow_font(embedded_fonts()[0]), 0, {.bold = true});
  EXPECT_GT(darkness(draw_glyph(*bold, glyph, place).value()), darkness(upright) * 1.1);
}

TEST_F(Fonts, draw_nothing_for_blanks_and_unknown_glyphs) {
  GlyphImage blank = draw_glyph(hack(), hack().glyph_for_char(' '), {.size = 13}).value();
  EXPECT_EQ(blank.width, 0);
  EXPECT_TRUE(blank.pixels.empty());
  EXPECT_FALSE(draw_glyph(hack(), 60000, {.size = 13}));
  EXPECT_TRUE(draw_glyph(hack(), 40, {.size = 0}));
  for (float size : {-1.0f, 1e9f, NAN}) EXPECT_FALSE(draw_glyph(hack(), 40, {.size = size}));
}

TEST(ColorPictures, keep_their_colours_when_they_get_smaller) {
  SystemFonts system;
  FontFace* face = system.find_for_char(U'😀', {}, true, true);
  ASSERT_TRUE(face);
  uint32_t glyph = face->glyph_for_char(U'😀');
  GlyphImage image = draw_color_picture(*face, glyph, 13).value();
  EXPECT_NEAR(image.width, 16, 2);
  EXPECT_NEAR(image.height, 16, 2);
  int forehead = image.height / 5 * image.width + image.width / 2;
  const uint8_t* pixel = &image.pixels[static_cast<size_t>(forehead) * 4];
  EXPECT_LT(pixel[0], 120);  // yellow has little blue
  EXPECT_GT(pixel[1], 150);
  EXPECT_GT(pixel[2], 200);
  EXPECT_EQ(pixel[3], 255);
  // Edges are the same yellow, seen through.
  for (size_t i = 0; i < image.pixels.size(); i += 4) {
    if (image.pixels[i + 3] > 8) EXPECT_LE(image.pixels[i], image.pixels[i + 2]) << i / 4;
  }
}

}  // namespace
}  // namespace platform::text
