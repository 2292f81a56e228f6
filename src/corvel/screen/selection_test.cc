/*
 * Plays presses, moves and releases on a real terminal and checks what a release hands back and
 * what stays selected. press stores the gesture, move passes it on and release uses it up; drag
 * goes from press to release without a move. The view learns of output through show and feed,
 * while some tests write to the terminal directly to leave the view behind. Points are in pixels:
 * x 14 lies in column 1, y 45 in row 2.
 */
#include "corvel/screen/selection.h"

#include <gtest/gtest.h>

#include "corvel/screen/screen_view_state.h"

namespace corvel {
namespace {

using vantor::Modifiers;
using vantor::MouseButton;
using vantor::Point;

/// A terminal of 12 by 5 cells, each 10 by 20 pixels.
class SelectionTest : public testing::Test {
 protected:
  /// A line for each row.
  void show(std::string_view output) {
    // The reset lets each case start with an empty screen and without the modes of the last one.
    terminal->lock()->feed_bytes(
        "\x1b"
        "c",
        {});
    feed(output);
  }
  // Empty output has its use too: the view then takes over what was done to the terminal directly,
  // such as scrolling.
  void feed(std::string_view output) {
    terminal->lock()->feed_bytes(output, {});
    view.sync(*terminal->lock());
  }

  void press(Point at, Modifiers held = {}, MouseButton button = MouseButton::Left) {
    gesture = press_on_screen(view, pointed_text(metrics, at), *terminal,
                              {.button = button, .position = at, .modifiers = held}, pane);
  }
  void move(Point to) {
    if (gesture) drag_selection_to(*gesture, view, pointed_text(metrics, to));
  }
  ReleaseOutcome release(Point at, Modifiers held = {}) {
    if (!gesture) return {};
    vantor::ButtonRelease event{.button = gesture->button, .position = at, .modifiers = held};
    // The exchange leaves no gesture behind, so a second release does nothing.
    return finish_selection_gesture(*std::exchange(gesture, {}), view, pointed_text(metrics, at),
                                    *terminal, event, pane);
  }
  /// What a drag copies; "-" for nothing.
  std::string drag(Point from, Point to, Modifiers held = {}) {
    press(from, held);
    auto outcome = release(to, held);
    auto* copied = std::get_if<CopyText>(&outcome);
    return copied ? copied->text : "-";
  }

  std::unique_ptr<headless::Terminal> terminal = headless::Terminal::create(12, 5).value();
  ScreenViewState view;
  const CellMetrics metrics{.cell_width = 10, .row_pitch = 20, .cols = 12, .rows = 5};
  ActivePaneKey pane{.epoch = 1};
  std::optional<SelectionGesture> gesture;
};

constexpr Modifiers shift{.shift = true};
constexpr Modifiers control{.control = true};

TEST_F(SelectionTest, CopiesWhatLiesBetweenPressAndRelease) {
  struct Case {
    const char* name;
    const char* output;
    Point from, to;
    Modifiers held;
    const char* text;
  };
  // In the first case x 14 is left of the middle of column 1 and gives boundary 1, and 36 is right
  // of the middle of column 3 and gives 4, so "ell" lies between. The wrapped text has 12
  // characters in its first row and 9 in its second, where x 88 gives boundary 9. With Shift the
  // points name whole cells: 11 and 29 are columns 1 and 2.
  const Case cases[] = {
      {"from the nearest boundary to the nearest", "hello", {14, 5}, {36, 5}, {}, "ell"},
      {"the right half of a cell lies behind it", "hello", {16, 5}, {44, 5}, {}, "ll"},
      {"backwards", "hello", {44, 5}, {16, 5}, {}, "ll"},
      {"lines, without the blanks behind their ends",
       "one  \r\ntwo\r\nthree",
       {10, 5},
       {21, 45},
       {},
       "ne\ntwo\nth"},
      {"blanks before the end of a selection", "a   b", {0, 5}, {30, 5}, {}, "a  "},
      {"no blanks behind the end of the last line",
       "one\r\ntwo  ",
       {0, 5},
       {60, 25},
       {},
       "one\ntwo"},
      {"a text that was wrapped is one line",
       "hello wonderful world",
       {0, 5},
       {88, 25},
       {},
       "hello wonderful world"},
      {"both halves of a wide character", "a漢字b", {22, 5}, {44, 5}, {}, "漢字"},
      {"a character with its marks", "e\u0301a", {0, 5}, {10, 5}, {}, "e\u0301"},
      {"a tab, not the blanks that it moved over", "a\tb", {0, 5}, {90, 5}, {}, "a\tb"},
      {"a rectangle of whole cells",
       "abcd\r\nefgh\r\nijkl",
       {11, 5},
       {29, 45},
       shift,
       "bc\nfg\njk"},
      {"a rectangle keeps its blanks", "abcd\r\ne\r\nijkl", {11, 5}, {29, 45}, shift, "bc\n  \njk"},
      {"a tremble is no drag", "hello", {14, 5}, {15, 6}, {}, "-"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    show(c.output);
    EXPECT_EQ(drag(c.from, c.to, c.held), c.text);
  }
}

TEST_F(SelectionTest, StaysUntilItsTextChanges) {
  auto select = [&] {
    show("one\r\ntwo\r\nthree");
    // From the start of row 1 to boundary 3 in row 2: "two" and "thr".
    drag({0, 25}, {30, 45});
    return view.selection.has_value();
  };
  EXPECT_TRUE(select());
  feed("\x1b[1;1HONE");
  EXPECT_EQ(selection_text_from_rows(view.selection, view.content.rows), "two\nthr");
  // This writes to columns 3 and 4, behind the selected "thr". The selection ends all the same,
  // since sync goes by whole rows.
  feed("\x1b[3;4HEE");
  EXPECT_FALSE(view.selection);

  // The line feed in the last row scrolls the screen; the other output switches to the alternate
  // screen.
  for (const char* output : {"\x1b[5;1H\n", "\x1b[?1049h"}) {
    EXPECT_TRUE(select());
    feed(output);
    EXPECT_FALSE(view.selection) << "another part of the text is shown";
  }
}

TEST_F(SelectionTest, StaysInTheHistoryWhileAProgramPrints) {
  auto scroll_back = [&](int lines) {
    terminal->lock()->term().scroll_display(lines);
    feed("");
  };
  auto select = [&] {
    // Eight lines on five rows leave three in the history. Two lines back, the view runs from
    // "two" to "six", and the drag covers rows 2 and 3.
    show("one\r\ntwo\r\nthree\r\nfour\r\nfive\r\nsix\r\nseven\r\neight");
    scroll_back(2);
    return drag({0, 45}, {30, 65});
  };
  EXPECT_EQ(select(), "four\nfiv");
  // Limits scrolling to the upper four rows for one line feed, so the fifth stays in place.
  const char* lines_above_a_status = "\x1b[1;4r\x1b[4;1H\nten\x1b[r";
  for (const char* output : {"\r\nnine", lines_above_a_status}) {
    feed(output);
    EXPECT_EQ(selection_text_from_rows(view.selection, view.content.rows), "four\nfiv") << output;
  }
  // The offset is above zero before and after, so here it's the changed rows that end the
  // selection.
  scroll_back(1);
  EXPECT_FALSE(view.selection) << "the user has moved the view";

  select();
  feed("\x1b[3J");
  EXPECT_FALSE(view.selection) << "the history is gone";
  select();
  terminal->lock()->resize(12, 2);
  feed("");
  EXPECT_FALSE(view.selection) << "its rows are gone";

  // With room for 3 lines, the eight that select prints already fill the history.
  terminal = headless::Terminal::create(12, 5, 3).value();
  select();
  feed("\r\nnine\r\nten");
  EXPECT_FALSE(view.selection) << "the history is full: the view moves with it";
}

TEST_F(SelectionTest, ReachesLinesAroundTheView) {
  show("one\r\ntwo\r\nthree\r\nfour\r\nfive\r\nsix\r\nseven");
  // Row -1 is "two", just above the five rows that are seen, and row 0 is "three".
  view.selection = ScreenSelection{.anchor = {-1, 1}, .head = ScreenCellPlace{0, 2}};
  EXPECT_EQ(selected_text(view, *terminal), "wo\nth");
  // Fed without a sync, so the view is one line behind and rows_around has to allow for that.
  terminal->lock()->feed_bytes("\r\neight", {});
  EXPECT_EQ(selected_text(view, *terminal), "wo\nth") << "what was seen";
  // At the last sync two lines lay above the view, so row -3 is beyond the first of them.
  view.selection->anchor.row = -3;
  EXPECT_EQ(selected_text(view, *terminal), std::nullopt) << "there was no such line";

  terminal->lock()->term().scroll_display(2);
  feed("");
  // Two lines back, the view ends with "six" in row 4; row 5 is "seven", below it.
  view.selection = ScreenSelection{.anchor = {4, 1}, .head = ScreenCellPlace{5, 2}};
  EXPECT_EQ(selected_text(view, *terminal), "ix\nse");
  terminal->lock()->feed_bytes("\r\nnine", {});
  EXPECT_EQ(selected_text(view, *terminal), "ix\nse");
}

TEST_F(SelectionTest, KeepsTheLastPlaceInsideTheScreen) {
  show("hello world");
  press({0, 5});
  move({50, 5});
  // Above the screen there is no place, so the end stays at boundary 5, and the release outside
  // changes nothing either.
  move({50, -100});
  EXPECT_EQ(std::get<CopyText>(release({500, 500})).text, "hello");
}

TEST_F(SelectionTest, EndsWhenAnotherPaneIsShown) {
  show("hello");
  press({0, 5});
  move({50, 5});
  ++pane.epoch;
  EXPECT_TRUE(std::holds_alternative<std::monostate>(release({50, 5})));
  // The early return for another pane must not leave the view selecting.
  EXPECT_FALSE(view.selecting);
}

TEST_F(SelectionTest, LetsProgramsHaveClicksButNotDrags) {
  show("hello\x1b[?1000;1006h");
  press({14, 5});
  // Reports count from 1, so column 1 in row 0 becomes 2;1. Press and release, ending in M and m,
  // are sent together, because until the release the press could still become a drag.
  EXPECT_EQ(std::get<SendReport>(release({14, 5})).bytes, "\x1b[<0;2;1M\x1b[<0;2;1m");
  EXPECT_FALSE(view.selection);
  press({14, 5}, {}, MouseButton::Right);
  EXPECT_EQ(std::get<SendReport>(release({14, 5})).bytes, "\x1b[<2;2;1M\x1b[<2;2;1m");
  EXPECT_EQ(drag({0, 5}, {50, 5}), "hello");
  press({14, 5}, shift);
  EXPECT_TRUE(std::holds_alternative<std::monostate>(release({14, 5}, shift)));

  press({14, 5});
  // With the mode off, the context at the release differs from that of the press.
  feed("\x1b[?1000l");
  EXPECT_TRUE(std::holds_alternative<std::monostate>(release({14, 5})));
  press({14, 5}, {}, MouseButton::Right);
  EXPECT_FALSE(gesture) << "no program wants it";
}

TEST_F(SelectionTest, OpensWhatWasClickedWithControl) {
  show("a.txt:3 b.txt");
  press({14, 5}, control);
  ReleaseOutcome outcome = release({14, 5}, control);
  EXPECT_EQ(std::get<OpenItem>(outcome).item, ScreenItem(ScreenPath{.path = "a.txt", .line = 3}));
  EXPECT_EQ(std::get<OpenItem>(outcome).cell, (ScreenCellPlace{0, 1}));
  press({14, 5}, control);
  // Turns the name into "c.txt" while the button is held.
  feed("\x1b[Hc");
  EXPECT_TRUE(std::holds_alternative<std::monostate>(release({14, 5}, control))) << "another file";
  press({14, 5}, control);
  // The release in another cell drops the item, and boundaries 1 to 5 are copied instead.
  EXPECT_EQ(std::get<CopyText>(release({50, 5}, control)).text, ".txt") << "it was a drag";
  press({14, 5});
  EXPECT_TRUE(std::holds_alternative<std::monostate>(release({14, 5})));
}

}  // namespace
}  // namespace corvel
