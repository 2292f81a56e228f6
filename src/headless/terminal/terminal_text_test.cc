/*
 * Checks the text of rows, the lists of changed rows and the validity of an exported content on
 * small terminals, whose few rows can be written out in full. Each test of a terminal holds one
 * lock from start to end, as the calls depend on what the ones before them left behind.
 */
#include "headless/terminal/terminal_text.h"

#include <gtest/gtest.h>

#include "headless/terminal/export_screen.h"
#include "testing/moment.h"

namespace headless {

// Stands outside the unnamed namespace, beside its type, where the test library finds it by the
// argument.
void PrintTo(const ChangedRow& row, std::ostream* out) {
  *out << row.row << ": " << row.text;
}

namespace {

using ::testing::start;

TEST(RowText, HasEachCharacterOnce) {
  auto terminal = Terminal::create(10, 2).value();
  Terminal::Lock state = terminal->lock();
  // The wide character takes two cells but appears once, the accent stays with its letter, and the
  // blanks at the end go.
  state->feed_bytes("a\u7aefe\u0301 \t", start);
  EXPECT_EQ(row_text(state->term(), 0), "a\u7aefe\u0301");
  EXPECT_EQ(row_text(state->term(), 1), "");
}

TEST(ChangedRows, AreThoseSinceTheLastCall) {
  auto terminal = Terminal::create(10, 4).value();
  Terminal::Lock state = terminal->lock();
  EXPECT_EQ(take_changed_rows(*state).size(), 0);
  state->feed_bytes("a\r\nb", start);
  // The first output reports all four rows, even those that are still empty.
  EXPECT_EQ(take_changed_rows(*state).size(), 4);
  state->feed_bytes("c\r\nd", start);
  EXPECT_EQ(take_changed_rows(*state), (std::vector<ChangedRow>{{1, "bc"}, {2, "d"}}));
  // The second line break scrolls the screen by one, so every row now has another text and all are
  // reported.
  state->feed_bytes("\r\n\r\n", start);
  EXPECT_EQ(take_changed_rows(*state),
            (std::vector<ChangedRow>{{0, "bc"}, {1, "d"}, {2, ""}, {3, ""}}));

  // The text is that of the screen, also while somebody looks at the history.
  state->term().scroll_display(1);
  state->feed_bytes("\x1b[1;1Hx", start);
  EXPECT_EQ(take_changed_rows(*state).front(), (ChangedRow{0, "xc"}));
}

TEST(HistoryCache, BelongsToAContentUntilTheTerminalChanges) {
  auto terminal = Terminal::create(10, 2).value();
  Terminal::Lock state = terminal->lock();
  ScreenContent content;
  EXPECT_FALSE(history_cache_valid(*state, content));
  export_screen(*state, content);
  EXPECT_EQ(history_cache_valid(*state, content), state->line_origin());
  state->feed_bytes("x", start);
  EXPECT_FALSE(history_cache_valid(*state, content));
  export_screen(*state, content);
  // Nothing changes in the terminal here. The second export alone makes the first content
  // outdated.
  ScreenContent other;
  export_screen(*state, other);
  EXPECT_FALSE(history_cache_valid(*state, content));
}

TEST(InvisibleChar, IsOneOfSomeRanges) {
  for (char32_t c : {0x0, 0x1F, 0x7F, 0xAD, 0x2028, 0x202E, 0xFEFF, 0xE007F}) {
    EXPECT_TRUE(is_invisible_char(c)) << std::hex << +c;
  }
  // Several of these lie just outside a range: 0x202F follows 0x202E, and 0xE0080 follows 0xE007F.
  for (char32_t c : {0x20, 0x7E, 0xA0, 0x202F, 0x7AEF, 0xE0080, 0x10FFFF}) {
    EXPECT_FALSE(is_invisible_char(c)) << std::hex << +c;
  }
}

}  // namespace
}  // namespace headless
