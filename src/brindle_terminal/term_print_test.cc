/*
 * Checks how printed text ends up in the cells: wrapping, insert mode, line drawing, repetition,
 * wide characters and marks without width. Two tables of cases run through check(), which gives
 * each case a new terminal and compares the visible text and the cursor. The last two tests look
 * into the cells of a row instead, for what the text doesn't show: colours, flags, links and the
 * number of marks.
 */
#include <gmock/gmock.h>

#include "brindle_terminal/testing/test_terminal.h"

namespace brindle_terminal {
namespace {

struct Case {
  const char* name;
  std::string input;
  std::string screen;
  // Line and column from zero. After a full line it stays on the last column, {0, 5}, until the
  // next character wraps.
  Point cursor;
};

/// Feeds each case to a screen of 6 by 3.
void check(std::span<const Case> cases) {
  for (const Case& c : cases) {
    TestTerminal terminal;
    terminal.feed(c.input);
    EXPECT_EQ(terminal.screen(), c.screen) << c.name;
    EXPECT_EQ(terminal.cursor(), c.cursor) << c.name;
  }
}

TEST(TermPrint, PutsTextOnTheScreen) {
  // The long repeat shows the shortcut in repeat(): a screenful is 18, and 18 + (60001 - 18) % 6
  // gives 19. With the first "a" that makes 20 characters, which end at {2, 2} just as all 60002
  // would.
  const Case cases[] = {
      {"text and line ends", "ab\r\ncd\n!", "ab\ncd\n  !", {2, 3}},
      {"a full line wraps with the next character", "abcdef", "abcdef", {0, 5}},
      {"and then goes on", "abcdefg", "abcdef\ng", {1, 1}},
      {"a run over several lines scrolls", "abcdefghijklmnopqrst", "ghijkl\nmnopqr\nst", {2, 2}},
      {"without wrapping the last column is overwritten", "\x1b[?7labcdefgh", "abcdeh", {0, 5}},
      {"a carriage return takes back the pending wrap", "abcdef\rx", "xbcdef", {0, 1}},
      {"a tab leaves the text that it passes", "abc\r\t!", "abc  !", {0, 5}},
      {"a tab wraps a full line", "abcdef\t!", "abcdef\n!", {1, 1}},
      {"insert mode moves text to the right", "abcd\r\x1b[4hxyz\x1b[4l!", "xyz!bc", {0, 4}},
      {"insert mode at the last column", "abcdef\x1b[1;6H\x1b[4hxy", "abcdex\ny", {1, 1}},
      {"line drawing", "\x1b(0lqk\x1b(Bq", "┌─┐q", {0, 4}},
      {"line drawing in a second charset", "\x1b)0x\x0ex\x0fx", "x│x", {0, 3}},
      {"line drawing leaves other characters", "\x1b(0é_q", "é ─", {0, 3}},
      {"repeat", "ab\x1b[3b", "abbbb", {0, 5}},
      {"repeat ends in the right column", "a\x1b[60001b", "aaaaaa\naaaaaa\naa", {2, 2}},
      {"the alignment test", "\x1b[2;2H\x1b#8", "EEEEEE\nEEEEEE\nEEEEEE", {1, 1}},
  };
  check(cases);
}

TEST(TermPrint, KnowsCharactersOfOtherWidths) {
  // Half a wide character can't stay behind: whatever hits one of its cells blanks the other. In
  // "abcde端" one column is left for a character of two, so it moves down and the cursor ends at
  // {1, 2}.
  const Case cases[] = {
      {"wide characters take two cells", "端末a", "端末a", {0, 5}},
      {"one that fits exactly", "abcd端a", "abcd端\na", {1, 1}},
      {"one that doesn't fit moves to the next line", "abcde端", "abcde\n端", {1, 2}},
      {"and is dropped without wrapping", "\x1b[?7labcde端", "abcde", {0, 5}},
      {"overwriting its first half", "端\rx", "x", {0, 1}},
      {"overwriting its second half", "端\x1b[2Gx", " x", {0, 2}},
      {"erasing its second half", "端a\x1b[2G\x1b[X", "  a", {0, 1}},
      {"deleting its second half", "端a\x1b[2G\x1b[P", " a", {0, 1}},
      {"inserting between its halves", "端a\x1b[2G\x1b[@", "   a", {0, 1}},
      {"pushing half of it out of the line", "abcd端\r\x1b[@", " abcd", {0, 0}},
      {"a mark stands on the character before it", "e\u0301a", "e\u0301a", {0, 2}},
      {"on a wide character", "端\u0301a", "端\u0301a", {0, 3}},
      {"on the last column", "abcdef\u0301", "abcdef\u0301", {0, 5}},
      {"on an empty line", "\u0301a", "a", {0, 1}},
      {"a family is drawn one by one", "👩\u200D👦", "👩\u200D👦", {0, 4}},
      {"C1 controls as text are nothing", "a\u0085b", "ab", {0, 2}},
  };
  check(cases);
}

TEST(TermPrint, KeepsAtMost32MarksACell) {
  TestTerminal terminal;
  terminal.feed("a");
  // Each mark is fed alone and lands on the "a" again, as a mark doesn't move the cursor. Those
  // after the 32nd are dropped.
  for (int i = 0; i < 100; ++i) terminal.feed("\u0301");
  const Row& row = terminal.term.grid().row(0);
  EXPECT_EQ(row.extra(row.cells()[0]).zero_width.size(), 32u);
}

TEST(TermPrint, GivesCellsTheLookOfThePen) {
  TestTerminal terminal;
  // "a" comes before the link, "b" and the wide character are inside it. The pen is reset before
  // the mark, which must not change the look of the cell it joins. The literals are split because
  // "b" and "c" would count as hex digits after `\x07`.
  terminal.feed(
      "\x1b[1;4:3;31;48;5;7;58;5;1ma\x1b]8;;u:1\x07"
      "b端\x1b[m\u0301\x1b]8;;\x07"
      "c");
  const Row& row = terminal.term.grid().row(0);
  auto cells = row.cells();
  // `extra` is taken from the cell itself, since the row assigns it; what it refers to is checked
  // below.
  const Cell look{U'a', NamedColor::Red, Color::indexed(7), Flags::Bold | Flags::Undercurl,
                  cells[0].extra};
  EXPECT_EQ(cells[0], look);
  EXPECT_EQ(row.extra(cells[0]).underline_color, Color::indexed(1));
  EXPECT_EQ(row.extra(cells[0]).hyperlink, nullptr);
  EXPECT_EQ(row.extra(cells[1]).hyperlink->uri, "u:1");
  EXPECT_TRUE(row.extra(cells[1]).hyperlink->id.ends_with("_brindle"));
  // Compares the pointers: both cells share one link object.
  EXPECT_EQ(row.extra(cells[2]).hyperlink, row.extra(cells[1]).hyperlink);
  EXPECT_EQ(row.extra(cells[2]).zero_width, U"\u0301");
  EXPECT_EQ(row.extra(cells[1]).zero_width, U"") << "a mark is its cell's own";
  // The second half of the wide character has the look of the first, and the flag that marks it.
  EXPECT_EQ(cells[3].flags, Flags::Bold | Flags::Undercurl | Flags::WideSpacer);
  // With the pen reset and the link closed, nothing is left over for "c".
  EXPECT_EQ(cells[4], Cell{.character = U'c'});
}

}  // namespace
}  // namespace brindle_terminal
