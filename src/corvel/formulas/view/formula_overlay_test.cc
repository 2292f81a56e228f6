/*
 * Draws a small fake terminal page and compares the scene, as text, with what formulas, marks,
 * links, caret and buttons should look like. Output goes in through print() or show(); only show()
 * also lets the background work finish, without which there are no pictures. Pointer input goes to
 * fixed places in the window, so the numbers depend on the size of the page and its cells.
 */
#include "corvel/formulas/view/formula_overlay.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "corvel/formulas/view/testing/terminal_page.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

class FormulaOverlayTest : public testing::Test {
 protected:
  /// Before anything was done in the background.
  void print(std::string_view output) {
    shown.update([&](TerminalPage& page, auto& cx) {
      page.feed(output);
      cx.notify();
    });
    shown.draw();
  }
  /// Without the cursor, and with its pictures.
  void show(std::string_view output) {
    // Clears the screen, puts the cursor in the upper left corner and hides it, so that no caret
    // gets into the scene.
    print("\x1b[2J\x1b[H\x1b[?25l");
    print(output);
    shown.pass({});
  }
  bool sees(std::string_view what) { return shown.seen().contains(what); }
  size_t pictures() {
    return static_cast<size_t>(std::ranges::count_if(shown.system->atlas->tiles, [](auto& tile) {
      return std::holds_alternative<vantor::ImageKey>(tile.first);
    }));
  }
  // Returns true if the overlay left the event to others, and false if it took it.
  bool turn_wheel(vantor::Point lines, float y = 30) {
    vantor::WheelScroll wheel{.position = {40, y},
                              .delta = {vantor::ScrollDelta::Unit::Lines, lines}};
    return shown.input(wheel).propagate;
  }

  /// 23 columns and 3 rows of 7 by 20 pixels; the first cell is at 19,20.
  vantor::ShownView<TerminalPage> shown{TerminalPage::Options{.columns = 23, .rows = 3}};
};

TEST_F(FormulaOverlayTest, ShowsFormulasOnceTheyHavePictures) {
  print("\x1b[?25l\\(x\\) is");
  EXPECT_EQ(shown.seen(), "quad 0,0 200x100 #fafaf8\ntext 19,34 \\(x\\) is\n");
  shown.pass({});
  // The terminal's own text stays in the scene, and the panel's quad of 23 * 7 = 161 pixels covers
  // it. The picture is 12 wide and a blank 7, so "is" moves from 19 + 6 * 7 = 61 to 19 + 12 + 7 =
  // 38.
  EXPECT_EQ(shown.seen(),
            "quad 0,0 200x100 #fafaf8\n"
            "text 19,34 \\(x\\) is\n"
            "quad 19,20 161x20 #fafaf8\n"
            "text 38,34 is\n"
            "image 19,26 12x10\n");
}

TEST_F(FormulaOverlayTest, DrawsFormulasSmallerThatAreHigherThanTheirRow) {
  show("\\(\\dfrac{a}{b}\\) is");
  // The row goes from 20 to 40 and the picture from 19 to 44: it may reach a little beyond its
  // block.
  EXPECT_TRUE(sees("image 19,19 11x25")) << shown.seen();
}

TEST_F(FormulaOverlayTest, ShowsTheSourceInstead) {
  show("\\(x\\) is");
  shown.click({160, 30});
  EXPECT_TRUE(sees("image")) << "there the window is closed";
  // The panel has a single row here, so there is no room below the corner and the button stands to
  // the left of it.
  shown.click({140, 30});
  EXPECT_TRUE(sees("∑") && !sees("image"));
  show("\\(y\\) and");
  EXPECT_TRUE(sees("∑") && !sees("image")) << "also that of new lines";
  shown.click({140, 30});
  EXPECT_TRUE(sees("TeX") && sees("image"));
  shown.move({140, 90});
  EXPECT_FALSE(sees("TeX")) << "the pointer went elsewhere";
}

TEST_F(FormulaOverlayTest, MarksAndCopiesWhatIsSelected) {
  show("\\(x\\) is\r\n\\(y\\)\r\nend");
  auto copied = [&] { return shown.platform->read_text_from_clipboard().value().value_or(""); };
  // Nothing is selected yet, so the button falls back to the source of the whole panel.
  shown.click({160, 70});
  EXPECT_EQ(copied(), "\\(x\\) is\n\\(y\\)\nend") << "all that is seen";
  auto select = [&](ScreenCellPlace from, ScreenCellPlace to) {
    shown.update([&](TerminalPage& page, auto& cx) {
      page.view->selection = ScreenSelection{.anchor = from, .head = to};
      cx.notify();
    });
    shown.draw();
  };
  select({0, 0}, {0, 7});
  // The head isn't part of the selection: columns 0 to 6 are marked. On the screen that is the
  // picture with 12 pixels, the blank with 7 and the "i" with 7, together 26.
  EXPECT_TRUE(sees("image") && sees("quad 19,20 26x20 #1c2024 26%")) << shown.seen();
  shown.click({160, 70});
  EXPECT_EQ(copied(), "\\(x\\) i");
  show("> a quote\r\n\\(x\\) is\r\n\\(y\\)");
  select({0, 4}, {1, 5});
  shown.click({160, 70});
  EXPECT_EQ(copied(), "quote\n\\(x\\)") << "also from above";
}

TEST_F(FormulaOverlayTest, UnderlinesLinksWhereTheyAreSeen) {
  show("\\(x\\) http://a.b/c");
  // The address has 12 characters of 7 pixels, which makes 84. It starts at 38, behind the picture
  // and a blank, and the line is the last pixel of the row.
  EXPECT_TRUE(sees("quad 38,39 84x1 #0c4ba9")) << shown.seen();
  shown.update([](TerminalPage& page, auto& cx) {
    page.view->hover(ScreenCellPlace{0, 8});
    cx.notify();
  });
  shown.draw();
  EXPECT_TRUE(sees("image") && sees("quad 38,38 84x2 #005c52")) << shown.seen();
}

TEST_F(FormulaOverlayTest, LeavesTheTextAroundAsItLooks) {
  show("\x1b[31;9mold\x1b[m \\(x\\)");
  const std::string text = shown.seen();
  // Looks only behind the panel's quad, since the terminal's own text below it has such a line
  // too. Three crossed out characters are 21 pixels wide.
  EXPECT_TRUE(text.substr(text.find("161x20")).contains("21x1 #a82c32")) << text;
}

TEST_F(FormulaOverlayTest, LeavesTheWheelToTheTerminalWhereNoFormulaIsTooWide) {
  show("\\(x\\) is\r\n$$a + b + c + d + e + f + g = 1$$");
  // Turned up or down, the wheel is the terminal's even over the wide formula; turned sideways, it
  // is so over the narrow one at 30.
  EXPECT_TRUE(turn_wheel({0, 1}, 60));
  EXPECT_TRUE(turn_wheel({-1, 0}, 30));
  const std::string before = shown.seen();
  EXPECT_FALSE(turn_wheel({-1, 0}, 60));
  EXPECT_NE(shown.seen(), before);
  EXPECT_FALSE(turn_wheel({1, 0}, 60));
  EXPECT_EQ(shown.seen(), before);
  EXPECT_TRUE(turn_wheel({1, 0}, 60)) << "it's back at its beginning";
}

TEST_F(FormulaOverlayTest, TheWheelHidesTheButtons) {
  show("\\(x\\) is");
  shown.move({140, 30});
  EXPECT_TRUE(sees("TeX"));
  // The event still goes on to the terminal, but the overlay has noted that the buttons go, which
  // the next drawing shows.
  turn_wheel({0, 1});
  shown.draw();
  EXPECT_FALSE(sees("TeX"));
}

TEST_F(FormulaOverlayTest, ShowsTheCaretOfWhoeverReadsBackInTmux) {
  // On the alternate screen, a position in reverse video that ends in the last column: 18 + 5 =
  // 23. The cursor then goes to the "i" of "is", and the caret has to stand at 38 with it, not at
  // 61 where its cell is.
  show("\x1b[?1049h\x1b[H\x1b[18C\x1b[7m[0/9]\x1b[m\r\n\\(x\\) is");
  print("\x1b[2;7H\x1b[?25h");
  EXPECT_TRUE(sees("text 38,54 is")) << shown.seen();
  EXPECT_TRUE(sees("quad 38,40 2x20 #1c2024")) << shown.seen();
}

TEST_F(FormulaOverlayTest, LeadsFromTheHistoryToTheEnd) {
  // Four lines on three rows: the first formula is in the history until the view scrolls back by
  // one.
  show("\\(x\\) is\r\n\r\n\r\nand \\(y\\)");
  auto scroll = [&] {
    shown.update([](TerminalPage& page, auto& cx) {
      page.terminal->lock()->term().scroll_display(1);
      cx.notify();
    });
    shown.draw();
  };
  const std::string at_the_end = shown.seen();
  shown.move({170, 70});
  EXPECT_TRUE(sees("TeX") && !sees("↓"));
  scroll();
  EXPECT_TRUE(sees("image") && sees("↓")) << shown.seen();
  shown.click({170, 70});
  // The scene to compare with was taken before the pointer came, so it has to leave the panel
  // first.
  shown.move({0, 0});
  EXPECT_EQ(shown.seen(), at_the_end);
}

TEST_F(FormulaOverlayTest, KeepsNoPictureThatItsCacheHasLost) {
  // Each formula is a new one, and the cache holds 256 of them. The atlas must not keep the
  // pictures of the others.
  for (int i = 0; i < 600; ++i) show(fmt::format("\\(x_{{{}}}\\) is", i));
  EXPECT_EQ(pictures(), 256u);
  shown.update([](TerminalPage& page, auto& cx) {
    EXPECT_EQ(page.typesetting->cache.size(), 256u);
    page.typesetting = std::make_shared<Typesetting>();
    page.formulas = std::make_shared<FormulaOverlay>(page.typesetting);
    cx.notify();
  });
  shown.draw();
  shown.draw();
  EXPECT_EQ(pictures(), 0u);
}

TEST_F(FormulaOverlayTest, SkipsFormulasThatWereGoneBeforeTheirTurn) {
  // Without a pass in between, the work for all of these is still waiting when their text is
  // already gone, from the history as well.
  for (int i = 0; i < 100; ++i)
    print(fmt::format("\x1b[?25l\x1b[2J\x1b[3J\x1b[H\\(x_{{{}}}\\) is", i));
  shown.pass({});
  EXPECT_TRUE(sees("image"));
  shown.update([](TerminalPage& page, auto&) { EXPECT_LE(page.typesetting->cache.size(), 2u); });
}

TEST_F(FormulaOverlayTest, ForgetsItsWorkWhenItGoes) {
  print("\x1b[?25l\\(x\\) is");
  // Replaces the typesetting while the work that print() caused is still waiting.
  shown.update([](TerminalPage& page, auto& cx) {
    page.typesetting = std::make_shared<Typesetting>();
    page.formulas = std::make_shared<FormulaOverlay>(page.typesetting);
    cx.notify();
  });
  shown.draw();
  shown.pass({});
  EXPECT_TRUE(sees("image"));
  // Nothing is expected after this: what is left in the dispatcher just has to run without the
  // window.
  shown.with_window([](vantor::Window& window, vantor::App&) { window.removed = true; });
  shown.platform->fake_dispatcher->run();
}

}  // namespace
}  // namespace corvel
