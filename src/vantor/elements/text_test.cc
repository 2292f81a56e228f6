/*
 * Draws texts in a box of fixed width and compares what reached the fake platform, written out as
 * one line for each piece with its place. `seen` does this for a single frame; the tests that ask
 * a `TextLayout` or count layouts keep their view instead. Since letters and lines have fixed
 * sizes, each expected number can be worked out by hand.
 */
#include "vantor/elements/text.h"

#include <gtest/gtest.h>

#include "vantor/elements/div.h"
#include "vantor/elements/fake/colors.h"
#include "vantor/elements/fake/shown_view.h"

namespace vantor {
namespace {

/// A text in a box of 100 pixels. Letters are 10 pixels wide, lines 20 high.
struct TextPage {
  std::function<AnyElement()> content;
  explicit TextPage(std::function<AnyElement()> content) : content(std::move(content)) {}
  AnyElement render(Window&, EntityContext<TextPage>&) {
    return div().w(100).text_size(20).line_height(20).child(content());
  }
};

std::string seen(std::function<AnyElement()> content) {
  return ShownView<TextPage>(std::move(content)).seen();
}

TEST(Text, WrapsCutsAndAligns) {
  struct Case {
    const char* name;
    std::function<AnyElement()> content;
    std::string seen;
  };
  // Ten letters fit in a line, so "one two three" breaks before its last word. An empty line draws
  // nothing but keeps its height, which puts "two" at 56 instead of 36. In the middle, "one two"
  // is 70 wide and leaves 15 on either side; "ab" at the right begins at 100 - 20 = 80.
  const Case cases[] = {
      {"wraps between words", [] { return AnyElement(text("one two three")); },
       "text 0,16 one two\ntext 0,36 three\n"},
      {"keeps lines", [] { return AnyElement(text("one\n\ntwo")); },
       "text 0,16 one\ntext 0,56 two\n"},
      {"doesn't wrap", [] { return AnyElement(div().nowrap().child("one two three")); },
       "text 0,16 one two three\n"},
      {"ends with dots",
       [] { return AnyElement(div().nowrap().text_overflow("..").child("one two three")); },
       "text 0,16 one two..\n"},
      {"leaves what fits", [] { return AnyElement(div().truncate().child("ten letter")); },
       "text 0,16 ten letter\n"},
      {"ends its only line with dots, however many it might have",
       [] { return AnyElement(div().truncate().line_clamp(3).child("one two three")); },
       "text 0,16 one two …\n"},
      {"has two lines at most",
       [] { return AnyElement(div().line_clamp(2).child("aaaaaa bbbbbb cccccc")); },
       "text 0,16 aaaaaa\ntext 0,36 bbbbbb cccccc\n"},
      {"ends two lines with dots",
       [] {
         // Without an overflow text, as in the case before, the last line runs on beyond the box;
         // with one it is cut, and "bbbbbb .." takes 90 of the 100 pixels.
         return AnyElement(div().line_clamp(2).text_overflow("..").child("aaaaaa bbbbbb cccccc"));
       },
       "text 0,16 aaaaaa\ntext 0,36 bbbbbb ..\n"},
      {"stands in the middle",
       [] { return AnyElement(div().text_align(TextAlign::Center).child("one two three")); },
       "text 15,16 one two\ntext 25,36 three\n"},
      {"stands at the right",
       [] { return AnyElement(div().text_align(TextAlign::Right).child("ab")); },
       "text 80,16 ab\n"},
  };
  for (const Case& c : cases) EXPECT_EQ(seen(c.content), c.seen) << c.name;
}

TEST(Text, HighlightsStretches) {
  // Bytes 2 to 4 begin at 2 * 10 = 20 and are 20 wide, so the background and the underline share
  // these numbers; the strikethrough begins at 40, where the second stretch does.
  EXPECT_EQ(seen([]() -> AnyElement {
              return text("abcdef")
                  .highlight(2, 4,
                             {.background_color = red, .underline = UnderlineStyle{.thickness = 1}})
                  .highlight(4, 6, {.strikethrough = StrikethroughStyle{.thickness = 2}});
            }),
            "quad 20,0 20x20 #ff0000\n"
            "line 20,18.47 20x1\n"
            "line 40,12 20x2\n"
            "text 0,16 abcdef\n");
}

TEST(Text, AnUnderlineGoesOnInTheNextLineAndEndsWithIt) {
  // The last line is narrower and stands further right: its end is its own.
  EXPECT_EQ(seen([]() -> AnyElement {
              // The first underline covers the eight letters and the space at the break, 90 pixels
              // from 20 on. The second begins at the left edge of the box, not at the 80 where
              // "bb" stands, and ends with the text at 100.
              return div().text_align(TextAlign::Right).underline().child("aaaaaaaa bb");
            }),
            "line 20,18.47 90x1\n"
            "line 0,38.47 100x1\n"
            "text 20,16 aaaaaaaa\n"
            "text 80,36 bb\n");
}

TEST(Text, TellsWhereItsCharactersStand) {
  TextLayout layout;
  ShownView<TextPage> shown([&]() -> AnyElement { return text("ab\ncd").track_layout(layout); });
  EXPECT_EQ(layout.bounds(), (Bounds{{0, 0}, {100, 40}}));
  EXPECT_EQ(layout.position_for_index(1), (Point{10, 0}));
  // The line feed is byte 2, so index 3 is the c at the start of the second line. Index 5 would
  // still be the end of the text; 6 lies behind it.
  EXPECT_EQ(layout.position_for_index(3), (Point{0, 20}));
  EXPECT_EQ(layout.position_for_index(6), std::nullopt);
  using Index = WrappedLineLayout::Index;
  // 25 down is the second line, which begins at index 3, and 15 across is its second letter: 3 + 1
  // = 4. Places above and below the text come back as the error value, with the nearest end.
  EXPECT_EQ(layout.index_for_position({15, 25}), Index(4));
  EXPECT_EQ(layout.index_for_position({5, -5}), Index(std::unexpected(0)));
  EXPECT_EQ(layout.index_for_position({5, 99}), Index(std::unexpected(5)));
  // This layout was never handed to a text, so it has no state to answer from.
  EXPECT_DEATH((void)TextLayout().bounds(), "measurement has not been performed");
}

TEST(Text, IsShapedOnceForManyFrames) {
  ShownView<TextPage> shown(
      []() -> AnyElement { return div().truncate().child("a text that is too long"); });
  // Taken after the first frame. The three forced frames must not add to it, although cutting the
  // text short is part of shaping it.
  int layouts = shown.platform->fake_text_system->layouts;
  for (int i = 0; i < 3; ++i) {
    shown.with_window([](Window& window, App&) { window.refresh(); });
    shown.draw();
  }
  EXPECT_EQ(shown.platform->fake_text_system->layouts, layouts);
}

}  // namespace
}  // namespace vantor
