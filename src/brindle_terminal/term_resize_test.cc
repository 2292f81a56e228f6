/*
 * Checks what a change of size does to text, cursor, history and view. The tests feed bytes to a
 * terminal, resize it, often through several sizes in a row, and compare the grid as plain text.
 * Lines of the primary screen must wrap and join again without loss, while the alternate screen is
 * simply cut. Rows have negative numbers in the history and count from 0 on the screen, so loops
 * over both begin at minus the history's size.
 */
#include <gmock/gmock.h>

#include <random>

#include "brindle_terminal/testing/test_terminal.h"

namespace brindle_terminal {
namespace {

struct Size {
  int columns;
  int lines;
};

TEST(TermResize, KeepsTextAndCursorTogether) {
  // The cursor is shown as "|", lines of the history end with "^".
  auto show = [](const TestTerminal& terminal) {
    std::string text;
    const Grid& grid = terminal.term.grid();
    Point cursor = terminal.cursor();
    // With a wrap pending the cursor is still on the last column, but the next character goes
    // behind it. Adding one moves the bar there: column 7 becomes 8, and "abcdefgh|" is shown.
    cursor.column += grid.cursor.wrap_pending;
    for (int line = -grid.history_size(); line < grid.lines(); ++line) {
      // No column is -1, so other rows get no bar.
      std::string row = text_of(grid.row(line), line == cursor.line ? cursor.column : -1);
      text += row + (line < 0 ? "^\n" : "\n");
    }
    // Blank rows at the end vanish, but a blank row of the history keeps its "^".
    return text.substr(0, text.find_last_not_of('\n') + 1);
  };

  struct Case {
    const char* name;
    std::string input;
    // Applied one after the other to the same terminal; the text is compared after the last.
    std::vector<Size> sizes;
    std::string text;
  };
  // All begin with 8 by 4.
  const Case cases[] = {
      {"a line is cut", "abcdefgh\r\nx", {{4, 4}}, "abcd^\nefgh\nx|"},
      {"and joined again", "abcdefgh\r\nx", {{4, 4}, {8, 4}}, "abcdefgh\nx|"},
      {"the rest of a line goes before the next row", "abcdefghijkl", {{6, 4}}, "abcdef\nghijkl|"},
      {"the cursor stays between its characters", "abcdefgh\x1b[1;3H", {{4, 4}}, "ab|cd\nefgh"},
      {"the cursor behind a full row", "abcd", {{4, 4}}, "abcd|"},
      {"the same, with room again", "abcd", {{4, 4}, {8, 4}}, "abcd|"},
      {"a pending wrap", "abcdefgh", {{10, 4}}, "abcdefgh|"},
      {"blanks before the cursor count", "ab\x1b[7G", {{4, 4}}, "ab^\n  |"},
      {"others don't", "ab      \r", {{4, 4}}, "|ab"},
      {"coloured ones do", "\x1b[41m\x1b[K\x1b[m\r\nx", {{4, 4}}, "^\n\nx|"},
      {"a wide character isn't cut", "abc端d", {{4, 4}}, "abc^\n端d|"},
      {"and comes back", "abc端d", {{4, 4}, {8, 4}}, "abc端d|"},
      {"fewer lines take blank ones first", "a\r\nb", {{8, 2}}, "a\nb|"},
      {"then the oldest", "a\r\nb\r\nc", {{8, 2}}, "a^\nb\nc|"},
      {"more lines bring them back", "a\r\nb\r\nc", {{8, 2}, {8, 3}}, "a\nb\nc|"},
      {"and then blank ones", "a\r\nb\r\nc", {{8, 2}, {8, 9}}, "a\nb\nc|"},
  };
  for (const Case& c : cases) {
    TestTerminal terminal(8, 4);
    terminal.feed(c.input);
    for (Size size : c.sizes) EXPECT_TRUE(terminal.term.resize(size.columns, size.lines));
    EXPECT_EQ(show(terminal), c.text) << c.name;
  }
}

TEST(TermResize, RefusesSizesThatMakeNoSense) {
  TestTerminal terminal;
  // The width alone doesn't rule out 4096 by 4096, for 4096 by 400 is accepted below.
  for (Size size : {Size{1, 24}, {80, 0}, {-5, 5}, {4097, 2}, {4096, 4096}, {2, 1'000'001}})
    EXPECT_FALSE(terminal.term.resize(size.columns, size.lines))
        << size.columns << " by " << size.lines;
  EXPECT_TRUE(terminal.term.resize(2, 1));
  EXPECT_TRUE(terminal.term.resize(4096, 400));
}

TEST(TermResize, WrapsThePrimaryScreenOnlyEvenWhenItIsHidden) {
  TestTerminal terminal(8, 3);
  // The wide character takes the last two of the 8 columns on the second line. At 7 columns only
  // its first half would fit, so it has to go, and the "p" above it is cut off as well.
  terminal.feed("abcdefgh\x1b[?1049h\x1b[Hijklmnop\x1b[2;7H端");
  terminal.term.resize(7, 3);
  EXPECT_EQ(terminal.screen(), "ijklmno") << "half a character is none";
  terminal.term.resize(4, 3);
  // Back on the primary screen, which was hidden during both resizes and still had its line
  // wrapped at 4.
  terminal.feed("\x1b[?1049l");
  EXPECT_EQ(terminal.all_text(), "abcd\nefgh");
}

/// All text with wrapped rows joined. Blanks at the end of a line aren't text.
std::string lines_of(const Grid& grid) {
  std::string text;
  std::string line;
  for (int i = -grid.history_size(); i < grid.lines(); ++i) {
    const Row& row = grid.row(i);
    // `text_of` drops blanks at the end of a row, but in a row that wraps they lie in the middle
    // of a line. A bar behind the last cell keeps them, and the next statement takes the bar off
    // again.
    std::string part = text_of(row, row.wraps() ? row.columns() : -1);
    line += row.wraps() ? part.substr(0, part.size() - 1) : part;
    if (row.wraps()) continue;
    text += line.substr(0, line.find_last_not_of(" \t") + 1) + "\n";
    line.clear();
  }
  return text;
}

TEST(TermResize, RestoresTheTextOf80ColumnsAfter40) {
  constexpr std::string_view snippets[] = {"word ",       "端末",
                                           "é",           "e\u0301",
                                           "\t",          "\r\n",
                                           "\r\n",        "\x1b[31m",
                                           "\x1b[m",      "a long run of text without an end ",
                                           "🙂",          "\x1b]8;;u:1\x07",
                                           "\x1b]8;;\x07"};
  for (unsigned seed = 1; seed <= 100; ++seed) {
    std::minstd_rand random(seed);
    TestTerminal terminal(80, 24, 2000);
    // The generator starts from the seed, so the number in a failure message is enough to repeat
    // that run.
    for (int i = 0; i < 1000; ++i) terminal.feed(snippets[random() % std::size(snippets)]);
    const std::string text = lines_of(terminal.term.grid());
    const Point cursor = terminal.cursor();
    // Ends at 80, the width the text was written for, so the cursor must be back at the same point
    // too.
    for (int columns : {40, 80, 13, 80, 200, 80}) terminal.term.resize(columns, 24);
    ASSERT_EQ(lines_of(terminal.term.grid()), text) << "seed " << seed;
    ASSERT_EQ(terminal.cursor(), cursor) << "seed " << seed;
  }
}

TEST(TermResize, KeepsTheViewOnItsText) {
  TestTerminal terminal(8, 2);
  terminal.feed("aaaaaaaa\r\nbbbbbbbb\r\ncccccccc\r\ndddddddd\r\neeeeeeee");
  terminal.term.scroll_display(2);
  terminal.term.resize(4, 2);
  const Grid& grid = terminal.term.grid();
  // The lower of the two visible rows. Before the resize the view showed the b's above the c's,
  // with the d's and e's below it.
  EXPECT_EQ(text_of(grid.row(1 - grid.display_offset())), "cccc");
  terminal.term.resize(8, 2);
  EXPECT_EQ(grid.display_offset(), 2);
}

TEST(TermResize, LosesNothingWhileTheScreenIsNarrow) {
  constexpr int history = 50;
  for (std::string_view character : {"x", "端", "a端"}) {
    TestTerminal terminal(200, 10, history);
    // 59 lines and the empty one that holds the cursor make 60 rows, just the 50 of the history
    // and the 10 of the screen. A narrower screen needs more rows than that, and still no line may
    // go.
    for (int line = 0; line < history + 9; ++line) {
      // The number makes each line different, so a lost or swapped one shows.
      terminal.feed(fmt::format("{:03}", line));
      while (terminal.cursor().column < 198) terminal.feed(character);
      terminal.feed("\r\n");
    }
    const std::string text = lines_of(terminal.term.grid());
    for (int columns : {199, 60, 61, 7, 3, 2, 100, 200}) terminal.term.resize(columns, 10);
    EXPECT_TRUE(lines_of(terminal.term.grid()) == text) << character;
    EXPECT_EQ(terminal.term.grid().history_limit(), history);
  }
}

TEST(TermResize, ShowsTheObserverWhatAWiderScreenHasNoRoomFor) {
  std::string evicted;
  TestTerminal terminal(4, 2, 1);
  // Three rows: one fills the history, two the screen.
  terminal.feed("abcd\r\nefgh\r\nijkl");
  terminal.term.set_eviction_observer([&](const Row& row) { evicted += text_of(row) + ","; });
  // At 2 columns the three rows become six, more than one line of history and the screen hold, yet
  // nothing is evicted.
  for (Size size : {Size{4, 5}, {4, 2}, {2, 2}}) terminal.term.resize(size.columns, size.lines);
  EXPECT_EQ(evicted, "");
  // Six new rows push out the six old halves.
  terminal.feed("\r\n1\r\n2\r\n3\r\n4\r\n5\r\n6");
  EXPECT_EQ(std::exchange(evicted, ""), "ab,cd,ef,gh,ij,kl,");
  // The short lines don't join, so at 4 columns there is room for three of the six: 4 in the
  // history, 5 and 6 on the screen.
  terminal.term.resize(4, 2);
  EXPECT_EQ(evicted, "1,2,3,");
}

}  // namespace
}  // namespace brindle_terminal
