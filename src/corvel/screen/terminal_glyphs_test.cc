/*
 * Runs TerminalGlyphs against a fake text system at 14 pixels, where a letter is 7 wide, and
 * checks how marks are stacked and when a narrower font is taken.
 */
#include "corvel/screen/terminal_glyphs.h"

#include <gtest/gtest.h>

#include "vantor/platform/fake/fake_text_system.h"

namespace corvel {
namespace {

struct TerminalGlyphsTest : testing::Test {
  TerminalGlyphsTest() { glyphs.use_font({}, 14); }

  // Stands before text_system, whose initializer uses it.
  std::shared_ptr<vantor::FakeTextSystem> fonts = std::make_shared<vantor::FakeTextSystem>();
  vantor::WindowTextSystem text_system{
      std::make_shared<vantor::TextSystem>(fonts, std::vector<vantor::Font>())};
  TerminalGlyphs glyphs;
};

TEST_F(TerminalGlyphsTest, LayMarksOverTheirCharacter) {
  struct Case {
    std::u32string_view text;
    float width;
  };
  // In this font every mark has a box of its own.
  for (const Case& c : {Case{U"e\u0301", 7}, {U"e\u0301\u0323", 7}, {U"\u3042\u3099", 14}}) {
    const auto found = glyphs.find(c.text, PlainText, text_system);
    EXPECT_EQ(found.size(), c.text.size());
    for (const TerminalGlyphs::Glyph& glyph : found) {
      EXPECT_EQ(glyph.offset.x, 0);
      EXPECT_EQ(glyph.width, c.width);
    }
  }
}

TEST_F(TerminalGlyphsTest, TakeAnotherFontWhereTheirOwnIsTooWideForTheCell) {
  // The fake has no narrow font yet, so the glyph keeps its 14 pixels and is marked foreign for
  // its width.
  const TerminalGlyphs::Glyph own = glyphs.find(U'\uFFFD', PlainText, text_system)[0];
  EXPECT_EQ(own.width, 14);
  EXPECT_TRUE(own.is_foreign) << "no font has it narrower: it's made smaller";

  fonts->narrow_font = fonts->font_id({.family = "Narrow"}).value();
  // Bold, because the plain glyphs are already kept and would be found again without shaping.
  const TerminalGlyphs::Glyph other = glyphs.find(U'\uFFFD', BoldText, text_system)[0];
  EXPECT_EQ(other.font, *fonts->narrow_font);
  EXPECT_EQ(other.width, 7);
  // Two cells allow 2.5 letter widths instead of 1.5.
  EXPECT_NE(glyphs.find(U'\u3042', BoldText, text_system)[0].font, *fonts->narrow_font)
      << "it has two cells";
}

}  // namespace
}  // namespace corvel
