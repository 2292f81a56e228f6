// Cursor, erasing, inserting, deleting, scrolling.
#include <gmock/gmock.h>

#include "brindle_terminal/testing/test_terminal.h"

namespace brindle_terminal {
namespace {

/// What the screen shows before each case.
constexpr std::string_view text = "abcdef\r\nghijkl\r\nmnopqr\r\nstuvwx";

// Each case starts from a new terminal of 6 by 4 that `text` fills to the last cell, so the cursor
// begins at {3, 5} with a wrap pending. Cases that don't move it, such as the plain scrolls,
// therefore expect {3, 5}.
TEST(TermEdit, ChangesTheScreen) {
  struct Case {
    const char* name;
    std::string_view input;
    // Blanks at the end of a line and empty lines at the end of the screen are left out: after
    // "clear below" the last two lines come out as just "mn".
    std::string_view screen;
    // Line and column from zero, while the sequences count from one: "\x1b[2;5H" ends at {1, 4}.
    Point cursor;
  };
  // Literals are split where a digit follows `\x1b`, because the hex escape would swallow the
  // digit.
  const Case cases[] = {
      {"erase characters", "\x1b[2;2H\x1b[3X", "abcdef\ng   kl\nmnopqr\nstuvwx", {1, 1}},
      {"erase more than there are", "\x1b[2;5H\x1b[9X", "abcdef\nghij\nmnopqr\nstuvwx", {1, 4}},
      {"delete characters", "\x1b[2;2H\x1b[2P", "abcdef\ngjkl\nmnopqr\nstuvwx", {1, 1}},
      {"delete near the right edge", "\x1b[2;5H\x1b[9P", "abcdef\nghij\nmnopqr\nstuvwx", {1, 4}},
      {"insert blanks", "\x1b[2;2H\x1b[2@", "abcdef\ng  hij\nmnopqr\nstuvwx", {1, 1}},
      {"insert more than fit", "\x1b[2;5H\x1b[9@", "abcdef\nghij\nmnopqr\nstuvwx", {1, 4}},
      {"clear to the right", "\x1b[2;3H\x1b[K", "abcdef\ngh\nmnopqr\nstuvwx", {1, 2}},
      {"clear to the right of a full line", "\x1b[1;1Habcdef\x1b[K", text, {0, 5}},
      {"clear to the left", "\x1b[2;3H\x1b[1K", "abcdef\n   jkl\nmnopqr\nstuvwx", {1, 2}},
      {"clear a line", "\x1b[2;3H\x1b[2K", "abcdef\n\nmnopqr\nstuvwx", {1, 2}},
      {"clear below", "\x1b[3;3H\x1b[J", "abcdef\nghijkl\nmn", {2, 2}},
      {"clear above", "\x1b[2;3H\x1b[1J", "\n   jkl\nmnopqr\nstuvwx", {1, 2}},
      {"insert lines", "\x1b[2;3H\x1b[2L", "abcdef\n\n\nghijkl", {1, 2}},
      {"insert more lines than there are", "\x1b[2;3H\x1b[9L", "abcdef", {1, 2}},
      {"delete lines", "\x1b[2;3H\x1b[M", "abcdef\nmnopqr\nstuvwx", {1, 2}},
      {"delete lines at the top", "\x1b[H\x1b[3M", "stuvwx", {0, 0}},
      {"scroll up", "\x1b[2S", "mnopqr\nstuvwx", {3, 5}},
      {"scroll down", "\x1b[2T", "\n\nabcdef\nghijkl", {3, 5}},
      {"reverse index in the middle", "\x1b[2;3H\x1bM", text, {0, 2}},
      {"reverse index at the top", "\x1b[1;3H\x1bM", "\nabcdef\nghijkl\nmnopqr", {0, 2}},
      {"scroll a region", "\x1b[2;3r\x1b[S", "abcdef\nmnopqr\n\nstuvwx", {0, 0}},
      {"a region at the top keeps the lines below",
       "\x1b[1;3r\x1b[3;1H\n",
       "ghijkl\nmnopqr\n\nstuvwx",
       {2, 0}},
      {"insert a line in a region", "\x1b[2;3r\x1b[2H\x1b[L", "abcdef\n\nghijkl\nstuvwx", {1, 0}},
      {"lines outside the region stay", "\x1b[2;3r\x1b[4H\x1b[L\x1b[M\n", text, {3, 0}},
      {"a region of one line is none", "\x1b[2;2r\n", "ghijkl\nmnopqr\nstuvwx", {3, 5}},
      {"neither is one below the screen", "\x1b[7;9r\n", "ghijkl\nmnopqr\nstuvwx", {3, 5}},
      {"origin mode counts from the region",
       "\x1b[2;3r\x1b[?6h\x1b[2;2H!",
       "abcdef\nghijkl\nm!opqr\nstuvwx",
       {2, 2}},
      {"and doesn't let the cursor out",
       "\x1b[2;3r\x1b[?6h\x1b[9B!\x1b[9A\x1b[3G!",
       "abcdef\ngh!jkl\n!nopqr\nstuvwx",
       {1, 3}},
      {"movement", "\x1b[2;3H\x1b[A\x1b[2C\x1b[9D\x1b[2B\x1b[C", text, {2, 1}},
      {"to the start of other lines", "\x1b[3;3H\x1b[F\x1b[2E", text, {3, 0}},
      {"save and restore",
       "\x1b[2;3H\x1b"
       "7\x1b[H\x1b"
       "8!",
       "abcdef\ngh!jkl\nmnopqr\nstuvwx",
       {1, 3}},
  };
  for (const Case& c : cases) {
    TestTerminal terminal(6, 4);
    terminal.feed(text).feed(c.input);
    std::string screen(c.screen);
    // `text` is also the expected screen where nothing changes. As input it needs "\r\n", but the
    // screen joins its lines with "\n" alone.
    std::erase(screen, '\r');
    EXPECT_EQ(terminal.screen(), screen) << c.name;
    EXPECT_EQ(terminal.cursor(), c.cursor) << c.name;
  }
}

TEST(TermEdit, ScrollsTheAlternateScreenLikeTheOther) {
  for (std::string_view input :
       {"\x1b[2;3H\x1b[L", "\x1b[2;3H\x1b[M", "\x1b[2;3r\x1b[3H\n", "\x1b[1;3r\x1b[3H\n\n",
        "\x1b[2;4r\x1b[2H\x1bM", "\x1b[1;3r\x1bM"}) {
    TestTerminal primary(6, 4);
    TestTerminal alternate(6, 4);
    primary.feed(text).feed(input);
    // The switch comes before the text, so that both the text and the edit land on the alternate
    // screen.
    alternate.feed("\x1b[?1049h\x1b[H").feed(text).feed(input);
    // The inputs have no names; PrintToString() makes their escape bytes readable in a failure.
    EXPECT_EQ(primary.screen(), alternate.screen()) << testing::PrintToString(input);
  }
}

TEST(TermEdit, ErasesWithTheBackgroundOfThePen) {
  TestTerminal terminal(6, 2);
  // By background: "ab" and the first clear give 444444, the clear from column 4 gives 444422, and
  // the delete at column 2 pulls the rest left and brings in a red blank, 444221. The last erase,
  // after the pen's reset, leaves column 2 with the default background.
  terminal.feed("\x1b[44mab\x1b[K\x1b[42m\x1b[5G\x1b[K\x1b[41m\x1b[3G\x1b[P\x1b[m\x1b[3G\x1b[X");
  std::string colors;
  for (const Cell& cell : terminal.term.grid().row(0).cells())
    colors += cell.background == NamedColor::Background
                  ? '-'
                  : static_cast<char>('0' + cell.background.index());
  EXPECT_EQ(colors, "44-221");
}

TEST(TermEdit, MovesTheScreenIntoTheHistoryWhenItIsCleared) {
  TestTerminal terminal(6, 4);
  terminal.feed("ab\r\ncd\x1b[2J");
  EXPECT_EQ(terminal.screen(), "");
  EXPECT_EQ(terminal.all_text(), "ab\ncd");
  // Clearing moves the text away, but the cursor stays where it was.
  EXPECT_EQ(terminal.cursor(), (Point{1, 2}));
  // Only the two lines with text are scrolled out; the empty ones below them don't reach the
  // history.
  EXPECT_EQ(terminal.term.scrolled_lines(), 2u);
  terminal.feed("\x1b[3J");
  EXPECT_EQ(terminal.all_text(), "");
}

TEST(TermEdit, KeepsTheScreenInTheHistoryWhenATerminalIsSetUp) {
  TestTerminal terminal(6, 4);
  terminal.feed("ab\r\ncd\x1b[2;3r\x1b[?3l");  // as "tput init" and "tset" do
  EXPECT_EQ(terminal.screen(), "");
  EXPECT_EQ(terminal.all_text(), "ab\ncd");
  EXPECT_EQ(terminal.cursor(), Point());
  EXPECT_EQ(terminal.term.region_top(), 0);
  // On the alternate screen the same sequence wipes "gh" without saving it.
  terminal.feed("ef\x1b[?1049hgh\x1b[?3h");
  EXPECT_EQ(terminal.screen(), "");
  // Back on the primary screen "ef" is still there, below the history from the first clear.
  EXPECT_EQ(terminal.feed("\x1b[?1049l").all_text(), "ab\ncd\nef");
}

TEST(TermEdit, MovesAlongTabStops) {
  TestTerminal terminal(40, 2);
  // The terminal is shared, so each expectation starts at the column where the one before it
  // ended.
  auto column_after = [&](std::string_view input) { return terminal.feed(input).cursor().column; };
  EXPECT_EQ(column_after("\t\t"), 16);
  // From 16 the stops are 24 and 32; the tabs that are left over end at the last column.
  EXPECT_EQ(column_after("\x1b[9I"), 39);
  EXPECT_EQ(column_after("\x1b[2Z"), 24);
  // Removes the stop at 24, goes back to column 0 and then passes 8 and 16 to reach 32.
  EXPECT_EQ(column_after("\x1b[g\x1b[65535Z\x1b[3I"), 32);
  // Removes all stops and sets a single one at column 5.
  EXPECT_EQ(column_after("\x1b[3g\r\x1b[5C\x1bH\r\t"), 5);
  EXPECT_EQ(column_after("\t"), 39);
  EXPECT_EQ(column_after("\x1b[65535Z"), 5);
  EXPECT_EQ(column_after("\x1b[65535Z"), 5) << "no stop is left of this one";
}

TEST(TermEdit, GivesRowsToTheObserverBeforeTheyGo) {
  std::string evicted;
  // Two lines on the screen and two in the history: the fifth line is the first to push one out.
  TestTerminal terminal(6, 2, 2);
  terminal.term.set_eviction_observer([&](const Row& row) { evicted += text_of(row) + ","; });
  terminal.feed("a\r\nb\r\nc\r\nd");
  EXPECT_EQ(evicted, "");
  // "e" evicts "a". The line feeds on the alternate screen evict nothing. Then "f" evicts "b", and
  // scrolling up by two evicts "c" and "d", which leaves "e" and "f" as the whole history.
  terminal.feed("\r\ne\x1b[?1049h\n\n\n\n\x1b[?1049l\r\nf\x1b[2S");
  EXPECT_EQ(evicted, "a,b,c,d,");
  EXPECT_EQ(terminal.all_text(), "e\nf");
}

}  // namespace
}  // namespace brindle_terminal
