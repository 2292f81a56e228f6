#include "corvel/screen/terminal_glyphs.h"

#include <gtest/gtest.h>

#include "vantor/platform/fake/fake_text_system.h"

namespace corvel {
namespace {

TEST(TerminalGlyphs, LayMarksOverTheirCharacter) {
  vantor::WindowTextSystem text_system(std::make_shared<vantor::TextSystem>(
      std::make_shared<vantor::FakeTextSystem>(), std::vector<vantor::Font>()));
  TerminalGlyphs glyphs;
  glyphs.use_font({}, 14);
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

}  // namespace
}  // namespace corvel
