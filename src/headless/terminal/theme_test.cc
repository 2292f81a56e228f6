/*
 * Checks how colour indexes become colours and what the table of themes holds. The expected values
 * are written out as numbers, so changing a palette or adding a theme means changing them here
 * too.
 */
#include "headless/terminal/theme.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ostream>

namespace parvex {
// The plus signs turn the bytes into numbers; without them they would be printed as characters.
void PrintTo(const Rgb& color, std::ostream* out) {
  *out << +color.red << ' ' << +color.green << ' ' << +color.blue;
}
}  // namespace parvex

namespace headless {

using parvex::NamedColor;

TEST(IndexedColor, ComesFromThePaletteTheCubeOrTheGreys) {
  BasePalette palette{};
  palette[7] = {1, 2, 3};
  struct Case {
    uint8_t index;
    Rgb color;
  };
  // Index 7 comes from the palette. Index 110 is 94 into the cube, and 94 = 2*36 + 3*6 + 4, so its
  // levels are 2, 3 and 4: 135, 175, 215. The greys go from 8 at 232 in steps of 10 to 238 at 255.
  const Case cases[] = {{7, {1, 2, 3}},     {16, {0, 0, 0}},        {21, {0, 0, 255}},
                        {196, {255, 0, 0}}, {110, {135, 175, 215}}, {231, {255, 255, 255}},
                        {232, {8, 8, 8}},   {255, {238, 238, 238}}};
  for (const Case& c : cases) EXPECT_EQ(indexed_to_rgb(c.index, palette), c.color) << +c.index;
}

TEST(Theme, GivesEverySlotOfTheColourTableButTheDefaults) {
  const Theme& theme = Theme::active();
  EXPECT_EQ(theme.id, "mounted-glass");
  EXPECT_EQ(theme.palette_color(NamedColor::Black), (Rgb{0x10, 0x17, 0x22}));
  EXPECT_EQ(theme.palette_color(NamedColor::DimBlack), (Rgb{0x0A, 0x0F, 0x16}));
  EXPECT_EQ(theme.palette_color(NamedColor::DimWhite), (Rgb{0x8A, 0x90, 0x98}));
  for (NamedColor slot : {NamedColor::Foreground, NamedColor::Background, NamedColor::Cursor,
                          NamedColor::BrightForeground, NamedColor::DimForeground}) {
    EXPECT_FALSE(theme.palette_color(slot));
  }
}

TEST(Theme, IsOneOfManyWithNamesOfTheirOwn) {
  std::span<const Theme> themes = Theme::all();
  EXPECT_EQ(themes.size(), 46);
  auto dos = std::ranges::find(themes, "dosblue", &Theme::id);
  ASSERT_NE(dos, themes.end());
  EXPECT_EQ(dos->display_name, "DOS Blue");
  EXPECT_EQ(dos->colors[3], (Rgb{0xAA, 0x55, 0}));
  EXPECT_EQ(dos->background, (Rgb{0, 0, 0xAA}));
  // An id must be unique, or a search by id would only ever find the first of its themes.
  for (const Theme& theme : themes) {
    EXPECT_EQ(std::ranges::count(themes, theme.id, &Theme::id), 1) << theme.id;
  }
}

}  // namespace headless
