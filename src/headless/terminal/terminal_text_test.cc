#include "headless/terminal/terminal_text.h"

#include <gtest/gtest.h>

#include "headless/terminal/export_screen.h"

namespace headless {

void PrintTo(const ChangedRow& row, std::ostream* out) {
  *out << row.row << ": " << row.text;
}
void PrintTo(const HistoryLine& line, std::ostream* out) {
  *out << '"' << line.text << '"' << (line.wraps ? " wraps" : "")
       << (line.rejected ? " rejected" : "");
}

namespace {

constexpr base::Instant start{std::chrono::hours(1)};

TEST(RowText, HasEachCharacterOnce) {
  auto terminal = Terminal::create(10, 2).value();
  Terminal::Lock state = terminal->lock();
  state->feed_bytes("a\u7aefe\u0301 \t", start);
  EXPECT_EQ(row_text(state->term(), 0), "a\u7aefe\u0301");
  EXPECT_EQ(row_text(state->term(), 1), "");
}

TEST(ChangedRows, AreThoseSinceTheLastCall) {
  auto terminal = Terminal::create(10, 4).value();
  Terminal::Lock state = terminal->lock();
  EXPECT_EQ(take_changed_rows(*state).size(), 0);
  state->feed_bytes("a\r\nb", start);
  EXPECT_EQ(take_changed_rows(*state).size(), 4);
  state->feed_bytes("c\r\nd", start);
  EXPECT_EQ(take_changed_rows(*state), (std::vector<ChangedRow>{{1, "bc"}, {2, "d"}}));
  state->feed_bytes("\r\n\r\n", start);
  EXPECT_EQ(take_changed_rows(*state),
            (std::vector<ChangedRow>{{0, "bc"}, {1, "d"}, {2, ""}, {3, ""}}));

  // The text is that of the screen, also while somebody looks at the history.
  state->term().scroll_display(1);
  state->feed_bytes("\x1b[1;1Hx", start);
  EXPECT_EQ(take_changed_rows(*state).front(), (ChangedRow{0, "xc"}));
}

TEST(HistoryLines, AreReadWhereTheyArePlainText) {
  struct Case {
    std::string_view output;
    HistoryLine line;
  };
  const HistoryLine rejected{.rejected = true};
  const Case cases[] = {
      {"plain  ", {"plain"}},
      {"\x1b[31mred\x1b[m", {"red"}},
      {"a\u7aefe\u0301", {"a\u7aefe\u0301"}},
      {"123456789 next", {"123456789 ", true}},
      {"\x1b]133;A\x07$ ", rejected},
      {"soft\u00ADhyphen", rejected},
      {"join\u200Der", rejected},
      {"\x1b[8mhidden\x1b[m", rejected},
      {"\x1b[41mon red\x1b[m", rejected},
      {"\x1b]8;;http://a\x07link\x1b]8;;\x07", rejected},
      {"\x1b]10;#123456\x07\x1b]11;#123456\x07unseen", rejected},
  };
  for (const Case& c : cases) {
    auto terminal = Terminal::create(10, 1).value();
    Terminal::Lock state = terminal->lock();
    state->feed_bytes(c.output, start);
    state->feed_bytes("\r\n", start);
    EXPECT_EQ(read_history_line(*state, 0), c.line) << c.output;
  }
}

TEST(HistoryLines, AreThoseAboveTheView) {
  auto terminal = Terminal::create(10, 1).value();
  Terminal::Lock state = terminal->lock();
  state->feed_bytes("1\r\n2\r\n3", start);
  EXPECT_EQ(read_history_line(*state, 1)->text, "2");
  EXPECT_FALSE(read_history_line(*state, 2));
  state->term().scroll_display(1);
  EXPECT_FALSE(read_history_line(*state, 1));
  state->feed_bytes("\x1b[?1049h", start);
  EXPECT_FALSE(read_history_line(*state, 0));
}

TEST(HistoryLines, BelongToAContentUntilTheTerminalChanges) {
  auto terminal = Terminal::create(10, 2).value();
  Terminal::Lock state = terminal->lock();
  ScreenContent content;
  EXPECT_FALSE(history_cache_valid(*state, content));
  export_screen(*state, content);
  EXPECT_EQ(history_cache_valid(*state, content), state->line_origin());
  state->feed_bytes("x", start);
  EXPECT_FALSE(history_cache_valid(*state, content));
  export_screen(*state, content);
  ScreenContent other;
  export_screen(*state, other);
  EXPECT_FALSE(history_cache_valid(*state, content));
}

TEST(InvisibleChar, IsOneOfSomeRanges) {
  for (char32_t c : {0x0, 0x1F, 0x7F, 0xAD, 0x2028, 0x202E, 0xFEFF, 0xE007F}) {
    EXPECT_TRUE(is_invisible_char(c)) << std::hex << +c;
  }
  for (char32_t c : {0x20, 0x7E, 0xA0, 0x202F, 0x7AEF, 0xE0080, 0x10FFFF}) {
    EXPECT_FALSE(is_invisible_char(c)) << std::hex << +c;
  }
}

}  // namespace
}  // namespace headless
