// What is painted for a screen, on a window that exists only on paper.
#include "corvel/screen/screen_canvas.h"

#include <gtest/gtest.h>

#include "vantor/elements/canvas.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;

/// 23 columns and 3 rows of 7 by 20 pixels; the first cell is at 19,20.
struct Screen {
  // The view knows nothing of the terminal until feed() syncs the two.
  std::unique_ptr<headless::Terminal> terminal = headless::Terminal::create(23, 3).value();
  std::shared_ptr<ScreenViewState> view = std::make_shared<ScreenViewState>();
  bool smooth_caret = false;
  float font_size = 14;
  int painted = 0;
  /// The sample of the settings in place of the screen.
  std::optional<std::pair<vantor::Bounds, bool>> preview;

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Screen>&) {
    // Measured anew for each frame, so that a changed font size or scale takes effect. There is no
    // formula layer, hence no call of prepaint.
    ScreenCanvas screen{.metrics = cell_metrics(window, font_size, 0, 0, {}),
                        .view = view,
                        .smooth_caret = smooth_caret,
                        .painted = [this](vantor::Window&, vantor::App&) { ++painted; }};
    auto paint = [screen = std::move(screen), preview = preview](const vantor::Bounds& bounds,
                                                                 vantor::Window& window,
                                                                 vantor::App& app) mutable {
      if (!preview) return screen.paint(bounds, window, app);
      auto [place, is_smooth] = *preview;
      paint_terminal_preview(*screen.view, screen.metrics, is_smooth, place, window, app);
    };
    return vantor::canvas(std::move(paint)).size_full();
  }
};

class ScreenCanvasTest : public testing::Test {
 protected:
  // Even without output this syncs the view, so that the first frame has the terminal's rows and
  // caret.
  ScreenCanvasTest() { feed(""); }

  void feed(std::string_view output) {
    shown.update([&](Screen& screen, auto& cx) {
      // The lock is released at the end of this statement, before the next one takes it again.
      screen.terminal->lock()->feed_bytes(output, {});
      if (screen.view->sync(*screen.terminal->lock())) cx.notify();
    });
  }
  /// Changes the view.
  template <class F>
  void change(F f) {
    shown.update([&](Screen& screen, auto& cx) {
      f(screen);
      cx.notify();
    });
  }
  /// Without the background of the window.
  std::string seen() {
    // Lets time pass first, then cuts off the first line, which is the window's background.
    // Without a line break, find() gives npos, and adding 1 makes it 0: the whole text stays.
    shown.pass(100ms);
    std::string text = shown.seen();
    return text.substr(text.find('\n') + 1);
  }
  std::string seen_after(std::string_view output) {
    // Resets the terminal, so that cases don't build on each other, and hides the caret, whose
    // quad would otherwise be in every result. The string is in two parts because the c would be
    // read as a digit of \x1b.
    feed(
        "\x1b"
        "c\x1b[?25l");
    feed(output);
    return seen();
  }

  vantor::ShownView<Screen> shown;
};

TEST_F(ScreenCanvasTest, PaintsTextInItsCells) {
  EXPECT_EQ(shown.seen(), "quad 0,0 200x100 #fafaf8\nquad 19,20 2x20 #1c2024\n");
  struct Case {
    const char* name;
    const char* output;
    const char* seen;
  };
  // Cells are 7 pixels wide from 19 on: red from column 1 over three cells is 26,20 21x20. Quads
  // come before the text, as backgrounds and lines are painted beneath it. The text stays in one
  // piece where only the background changes.
  const Case cases[] = {
      {"text", "ls -la\r\nmake", "text 19,34 ls -la\ntext 19,54 make\n"},
      {"a background as wide as its text", "a\x1b[41mb c\x1b[m d",
       "quad 26,20 21x20 #a82c32\ntext 19,34 ab c d\n"},
      {"a background of the program's own", "\x1b[48;2;1;2;3m \x1b[m", "quad 19,20 7x20 #010203\n"},
      {"inverse", "\x1b[7mab\x1b[m", "quad 19,20 14x20 #1c2024\ntext 19,34 ab\n"},
      {"hidden text leaves its background", "\x1b[8;41mab", "quad 19,20 14x20 #a82c32\n"},
      {"lines under and through the text", "\x1b[4;9mab\x1b[m c",
       "quad 19,35 14x1 #1c2024\nquad 19,30 14x1 #1c2024\ntext 19,34 ab c\n"},
      {"a line in its own colour", "\x1b[4;58;2;255;0;0ma",
       "quad 19,35 7x1 #ff0000\ntext 19,34 a\n"},
  };
  for (const Case& c : cases) EXPECT_EQ(seen_after(c.output), c.seen) << c.name;
}

TEST_F(ScreenCanvasTest, PaintsAllGlyphsOfATextureTogether) {
  feed("ababab");
  seen();
  // Spreads the glyphs over two textures by whether their number is odd or even, so that a and b
  // come from different ones. The six letters alternate, yet only two batches may be painted.
  for (auto& [key, tile] : shown.system->atlas->tiles) {
    if (auto* glyph = std::get_if<vantor::RenderGlyphParams>(&key))
      tile.texture_id.index = glyph->glyph_id.value % 2;
  }
  ++shown.system->atlas->current_generation;
  EXPECT_EQ(seen_after("ababab"), "text 19,34 a a a\ntext 26,34 b b b\n");
}

TEST_F(ScreenCanvasTest, TakesTheColoursOfTheWindowUnlessTheProgramHasItsOwn) {
  shown.system->appearance = vantor::WindowAppearance::Dark;
  shown.system->callbacks->on_appearance_changed();
  // Changes nothing, but asks for a new frame.
  change([](Screen&) {});
  EXPECT_EQ(shown.seen(), "quad 0,0 200x100 #111315\nquad 19,20 2x20 #f2f5f6\n");
  EXPECT_EQ(seen_after("\x1b[41m "), "quad 19,20 7x20 #e06c75\n");
  // The red cell is still on the screen. With a background of the program's own, screen_colors()
  // drops the window's palette, and the cell's own red counts.
  feed("\x1b]11;#102030\x1b\\");
  EXPECT_EQ(shown.seen().substr(0, 28), "quad 0,0 200x100 #102030\nqua");
  EXPECT_EQ(seen().find("#e06c75"), std::string::npos) << "a red that goes with it";
}

TEST_F(ScreenCanvasTest, MarksTheSelectionAndLinksOverTheText) {
  feed("\x1b[?25lab\xE6\xBC\xA2 cd\r\nhttp://a.b/c");
  change([](Screen& screen) {
    // Column 3 is the right half of the wide character, so the mark starts at its left half: 19 +
    // 2 * 7 = 33. It runs to the end of the row, and in the next row up to but without column 1.
    screen.view->selection = ScreenSelection{.anchor = {0, 3}, .head = ScreenCellPlace{1, 1}};
  });
  std::string text = seen();
  // Starts at the first quad, so this fails if a mark is painted before the text.
  EXPECT_EQ(text.substr(text.find("quad")),
            "quad 33,20 147x20 #1c2024 26%\n"
            "quad 19,40 7x20 #1c2024 26%\n"
            "quad 19,59 84x1 #0c4ba9\n");
  // Under the mouse, the link's line is two pixels thick and in another colour.
  change([](Screen& screen) { screen.view->hover(ScreenCellPlace{1, 3}); });
  EXPECT_NE(seen().find("quad 19,58 84x2 #005c52"), std::string::npos);
}

TEST_F(ScreenCanvasTest, ShowsTheCaretBesideInvertedText) {
  auto caret_after = [&](std::string_view output) {
    feed(
        "\x1b"
        "c");
    feed(output);
    std::string text = seen();
    // The caret is painted last, so the last quad is the caret.
    text.erase(0, text.rfind("quad"));
    return text.substr(0, text.find('\n'));
  };
  EXPECT_EQ(caret_after("ab"), "quad 33,20 2x20 #1c2024");
  // Column 2 starts at 33. The inverted cell before it has the caret's colour, and the two would
  // run together there.
  EXPECT_EQ(caret_after("\x1b[7mab"), "quad 34,20 2x20 #1c2024") << "a pixel aside";
  // The backspace puts the caret on the inverted b, where it takes the background's colour to be
  // seen.
  EXPECT_EQ(caret_after("\x1b[7mab\b"), "quad 26,20 2x20 #fafaf8");
  // 16, 32, 48 is #102030, the caret's own colour: what counts is the same colour, not the
  // inversion.
  EXPECT_EQ(caret_after("\x1b]12;#102030\x1b\\\x1b[48;2;16;32;48mab"), "quad 34,20 2x20 #102030");
}

TEST_F(ScreenCanvasTest, ShapesALetterWithItsVowelSign) {
  int before = shown.platform->fake_text_system->layouts;
  feed("\u0995\u09BE\u0995\u09BF");
  seen();
  // Four characters, but two layouts: each letter is shaped together with its sign.
  EXPECT_EQ(shown.platform->fake_text_system->layouts, before + 2);
}

TEST_F(ScreenCanvasTest, MovesTheCaretAndDrawsUntilItIsThere) {
  change([](Screen& screen) { screen.smooth_caret = true; });
  seen();
  feed("\x1b[1;11H");
  int before = shown.system->frames_drawn;
  // No time has passed, so the caret is still at its old place. Column 11 of the escape sequence
  // is column 10 here, at 19 + 10 * 7 = 89; after 35 ms it is on its way there.
  EXPECT_EQ(shown.seen(), "quad 0,0 200x100 #fafaf8\nquad 19,20 2x20 #1c2024\n");
  shown.pass(35ms);
  EXPECT_EQ(shown.seen(), "quad 0,0 200x100 #fafaf8\nquad 72,20 2x20 #1c2024\n");
  for (int i = 0; i < 20; ++i) shown.pass(20ms);
  EXPECT_EQ(seen(), "quad 89,20 2x20 #1c2024\n");
  EXPECT_LT(shown.system->frames_drawn - before, 40);
}

TEST_F(ScreenCanvasTest, ShapesOnlyWhatItHasNotSeen) {
  feed("abc\r\ndef");
  seen();
  int before = shown.platform->fake_text_system->layouts;
  feed("\r\nfed cba");
  EXPECT_NE(seen().find("fed cba"), std::string::npos);
  // The same letters in another order and another row need no new layout; the three new ones below
  // need one each.
  EXPECT_EQ(shown.platform->fake_text_system->layouts, before);
  feed("\x1b[1;1Hxyz");
  seen();
  EXPECT_EQ(shown.platform->fake_text_system->layouts, before + 3);
}

TEST_F(ScreenCanvasTest, FollowsScrolling) {
  EXPECT_EQ(seen_after("one\r\ntwo\r\nthree\r\nfour"),
            "text 19,34 two\ntext 19,54 three\ntext 19,74 four\n");
  // One more line moves the rows up by one, this time without a reset, so rows that were already
  // painted have to show up at their new places.
  feed("\r\nfive");
  EXPECT_EQ(seen(), "text 19,34 three\ntext 19,54 four\ntext 19,74 five\n");
}

TEST_F(ScreenCanvasTest, ShowsASampleOfItInTheSettings) {
  auto seen_in = [&](vantor::Bounds bounds, bool is_smooth) {
    change([&](Screen& screen) { screen.preview = {bounds, is_smooth}; });
    // The whole picture, as the preview is painted in place of the screen and its background.
    return shown.seen();
  };
  feed("a sample of the text");
  // 18 columns are 126 pixels wide. Their centre moves from 82,30 to 100,20, so the text starts at
  // 19 + 18 = 37 and the caret in column 8 is at 37 + 56 = 93.
  EXPECT_EQ(seen_in({{0, 0}, {200, 40}}, false),
            "quad 0,0 200x40 #fafaf8\ntext 37,24 a sample of the te\nquad 93,10 2x20 #1c2024\n");
  // Narrower than a cell: the background alone.
  EXPECT_EQ(seen_in({{50, 10}, {5, 4}}, true), "quad 50,10 5x4 #fafaf8\n");
  // The sample starts at -43 here, so column 6 at -1 is the first one to be seen.
  EXPECT_EQ(seen_in({{0, 0}, {40, 40}}, false),
            "quad 0,0 40x40 #fafaf8\ntext -1,24 le of\nquad 13,10 2x20 #1c2024\n")
      << "only its middle has room";
  EXPECT_EQ(seen_in({}, true), "");
}

TEST_F(ScreenCanvasTest, SurvivesEverySize) {
  // Wide characters, a curly line, box drawing and an emoji, each of which has to get along with a
  // font size of 0 as well as 500.
  feed("text \xE6\xBC\xA2\xE5\xAD\x97 \x1b[4:3mcurly\x1b[m ┌─┐ \xF0\x9F\x98\x80");
  int frames = 0;
  for (vantor::Size size : {vantor::Size{0, 0}, {43, 57}, {5000, 10}, {900, 900}}) {
    for (float font_size : {0.0f, 1.0f, 500.0f}) {
      for (float scale : {0.5f, 1.25f}) {
        shown.system->scale_factor = scale;
        change([&](Screen& screen) { screen.font_size = font_size; });
        shown.system->resize(size);
        shown.draw();
        ++frames;
      }
    }
  }
  // Also called when there is no room for a cell, so each draw counts. Changing and resizing may
  // draw further frames.
  shown.update([&](Screen& screen, auto&) { EXPECT_GE(screen.painted, frames); });
}

}  // namespace
}  // namespace corvel
