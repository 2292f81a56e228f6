/*
 * Checks that every call makes a preview of its own, and that the sample text arrives in one row
 * with its colours and italics.
 */
#include "corvel/screen/screen_preview.h"

#include <gtest/gtest.h>

#include "vantor/platform/fake/fake_platform.h"

namespace corvel {
namespace {

TEST(ScreenPreview, ShowsTextInItsColours) {
  auto app = vantor::App::create(std::make_shared<vantor::FakePlatform>());
  auto first = render_screen_preview(*app), second = render_screen_preview(*app);
  EXPECT_NE(&*first.read(*app), &*second.read(*app));
  auto preview = second.read(*app);
  const headless::ScreenContent& content = preview->view.content;
  ASSERT_EQ(content.rows.size(), 1u);
  // The sample fills 17 of the 18 columns and ends in a blank; the unwritten last cell gives the
  // second one.
  EXPECT_EQ(row_text(content.rows[0]), "x => x+1 Мир █▄▌  ");
  // Takes a column, not a byte: 2 is the operator, 9 the first italic letter, 13 the full block.
  auto color_of = [&](size_t column) {
    return screen_colors(vantor::WindowAppearance::Dark).text_of(content.rows[0].cells[column]);
  };
  EXPECT_EQ(color_of(2), (Rgb{0x6C, 0xA8, 0xE8}));
  EXPECT_EQ(color_of(9), (Rgb{0x5C, 0xC4, 0xCF}));
  EXPECT_EQ(color_of(13), (Rgb{0x6B, 0xC4, 0x90}));
  EXPECT_TRUE(any(content.rows[0].cells[9].flags & brindle_terminal::Flags::Italic));
}

}  // namespace
}  // namespace corvel
