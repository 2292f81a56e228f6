// Modes, the two screens, titles, colours, questions, the view.
#include <gmock/gmock.h>

#include <random>

#include "brindle_terminal/testing/random_output.h"
#include "brindle_terminal/testing/test_terminal.h"

namespace brindle_terminal {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(TermState, AnswersQuestions) {
  struct Case {
    std::string_view question;
    std::string_view answer;
  };
  const Case cases[] = {
      {"\x1b[c", "\x1b[?6c"},
      {"\x1b[>0c", "\x1b[>0;2600;1c"},
      {"\x1b[5n", "\x1b[0n"},
      {"ab\r\ncd\x1b[6n", "\x1b[2;3R"},
      {"\x1b[4h\x1b[4$p", "\x1b[4;1$y"},
      {"\x1b[20$p", "\x1b[20;2$y"},
      {"\x1b[99$p", "\x1b[99;0$y"},
      {"\x1b[?7$p", "\x1b[?7;1$y"},
      {"\x1b[?12$p", "\x1b[?12;2$y"},
      {"\x1b[?12h\x1b[?12$p", "\x1b[?12;1$y"},
      {"\x1b[?3$p", "\x1b[?3;0$y"},
      {"\x1b[?2026$p", "\x1b[?2026;2$y"},
      {"\x1b[?1049h\x1b[?1049$p", "\x1b[?1049;1$y"},
      {"\x1b[>5u\x1b[?u", "\x1b[?5u"},
      {"\x1bP$q q\x1b\\", "\x1bP1$r2 q\x1b\\"},
      {"\x1b[5 q\x1bP$q q\x1b\\", "\x1bP1$r5 q\x1b\\"},
      {"\x1bP$qm\x1b\\", "\x1bP0$r\x1b\\"},
      {"\x1bP$q q and more\x1b\\", "\x1bP0$r\x1b\\"},
      {"\x1b[18t", "\x1b[8;3;6t"},
      {"\x1b[14t", "\x1b[4;384;640t"},
      {"\x1b]11;?\x1b\\", "257 \x1b]11;rgb:1212/0000/ffff\x1b\\"},
      {"\x1b]4;3;?\x07", "3 \x1b]4;3;rgb:1212/0000/ffff\x07"},
      {"\x1b]52;p;dGV4dA==\x07", "store 1 text"},
  };
  // A new terminal for each question, so modes set by one don't leak into the next. `ElementsAre`
  // with one value also demands that there is exactly one answer.
  for (const Case& c : cases) {
    TestTerminal terminal;
    terminal.feed(c.question);
    EXPECT_THAT(terminal.listener.events, ElementsAre(c.answer))
        << testing::PrintToString(c.question);
  }
  TestTerminal terminal;
  // None of these may reach the listener: an unknown mode of the attributes question, a load the
  // default settings deny, text that isn't base64, a clipboard named "x", and the byte FF, which
  // isn't UTF-8.
  terminal.feed("\x1b[?1c\x1b]52;c;?\x07\x1b]52;c;%%\x07\x1b]52;x;YQ==\x07\x1b]52;c;/w==\x07");
  EXPECT_THAT(terminal.listener.events, IsEmpty());
}

TEST(TermState, KeepsModesApart) {
  auto mode_after = [](std::string_view input) { return TestTerminal().feed(input).term.mode(); };
  using enum TermMode;
  // Compared as a number, so that a bit that changes its place is noticed, which the names would
  // hide.
  EXPECT_EQ(mode_after(""), static_cast<TermMode>(0x28081));
  // The mouse modes replace each other: 1000 comes last, so nothing is left of 1003.
  EXPECT_EQ(mode_after("\x1b[?1;1003;1000h\x1b="),
            Initial | CursorKeys | KeypadApplication | ReportMouseClicks);
  EXPECT_EQ(mode_after("\x1b[?1006h\x1b[?1005h"), Initial | Utf8Mouse);
  // Turning off these four leaves nothing, so they are the whole of the initial mode.
  EXPECT_EQ(mode_after("\x1b[?7;25;1007;1042l"), None);
  // Pushes 3 and 16, then pops one, which brings 3 back.
  EXPECT_EQ(mode_after("\x1b[>3u\x1b[>16u\x1b[<u"),
            Initial | static_cast<TermMode>(3 << keyboard_shift));
  // Sets 3, adds 4 to make 7, then takes 1 away, which leaves 6.
  EXPECT_EQ(mode_after("\x1b[=3u\x1b[=4;2u\x1b[=1;3u"),
            Initial | static_cast<TermMode>(6 << keyboard_shift));
  EXPECT_EQ(mode_after("\x1b[?1049h\x1b[>3u\x1b[?1;2004h\x1b[20h\x1b"
                       "c"),
            Initial);
}

TEST(TermState, SwapsScreens) {
  TestTerminal terminal;
  // The primary screen gets keyboard mode 1 before the swap. The alternate one starts blank but
  // takes over the cursor's position.
  terminal.feed("\x1b[>1uab\x1b[?1049h");
  EXPECT_EQ(terminal.screen(), "");
  EXPECT_EQ(terminal.cursor(), (Point{0, 2}));
  // The second 1049 must not clear the screen or swap again.
  terminal.feed("cd\x1b[>2u\x1b[?1049h");
  EXPECT_EQ(terminal.screen(), "  cd") << "it is shown already";
  EXPECT_THAT(terminal.term.keyboard_mode_stack(), ElementsAre(2));
  terminal.feed("\x1b[?1049l");
  EXPECT_EQ(terminal.screen(), "ab");
  EXPECT_EQ(terminal.cursor(), (Point{0, 2}));
  // Each screen has its own stack: the 2 pushed on the alternate screen is not seen here.
  EXPECT_THAT(terminal.term.keyboard_mode_stack(), ElementsAre(1));
}

TEST(TermState, StacksTitles) {
  TestTerminal terminal;
  // One push and two pops: the second finds the stack empty and makes no event.
  terminal.feed("\x1b]0;a\x07\x1b[22t\x1b]2;b\x07\x1b[23t\x1b[23t");
  EXPECT_THAT(terminal.listener.events, ElementsAre("title a", "title b", "title a"));
  terminal.feed("\x1b]0;first\x07\x1b[22t\x1b]0;" + std::string(5000, 'x') + "\x07");
  // With "first" that is 4097 pushes, one more than fits, so "first" falls off the bottom. The
  // front is then the title of 5000 letters, cut to 4096 bytes.
  for (int i = 0; i < 4096; ++i) terminal.feed("\x1b[22t");
  EXPECT_EQ(terminal.term.title_stack().size(), 4096u);
  EXPECT_EQ(terminal.term.title_stack().front()->size(), 4096u);
}

TEST(TermState, ResetsEverythingButTheView) {
  TestTerminal terminal;
  // Changes as much state as it can, ending on the alternate screen, and then sends the full
  // reset. The literal is split before the "c", which would otherwise be read as a digit of the
  // hex escape.
  terminal.feed(
      "a\r\nb\r\nc\r\nd\x1b[1;31m\x1b[2r\x1b[?6h\x1b(0\x1b[3g\x1b[5 "
      "q\x1b]0;t\x07\x1b[22t\x1b[?9001h\x1b[?1049hx\x1b"
      "c");
  EXPECT_EQ(terminal.all_text(), "");
  EXPECT_EQ(terminal.term.mode(), TermMode::Initial);
  EXPECT_FALSE(terminal.term.win32_input());
  EXPECT_EQ(terminal.term.cursor_style(), std::nullopt);
  EXPECT_EQ(terminal.term.title(), nullptr);
  EXPECT_THAT(terminal.term.title_stack(), IsEmpty());
  // The tab goes to the last of the 6 columns. Its own cell holds the tab character, four blanks
  // follow, and "q" is in column 5.
  EXPECT_EQ(terminal.feed("\tq\n\n\n").all_text(), "\t    q") << "tab stops, charset and region";
}

TEST(TermState, MarksLines) {
  TestTerminal terminal;
  terminal.feed("\x1b]133;A\x07$ \x1b]133;B\x07ls\r\n\x1b]133;C\x07x\r\n\x1b]133;D;1\x07");
  auto marker = [&](int line) { return terminal.term.grid().row(line).marker(); };
  // Marks on the same line add up: A and B together give 0x03.
  EXPECT_THAT((std::array{marker(0), marker(1), marker(2)}), ElementsAre(0x03, 0x04, 0x10));
  // Two columns break "$ ls" into two rows, and joining them must not lose or double a mark.
  terminal.term.resize(2, 3);
  terminal.term.resize(6, 3);
  EXPECT_THAT((std::array{marker(0), marker(1), marker(2)}), ElementsAre(0x03, 0x04, 0x10));
  // Deleting the first line moves the others up, and the blank line that comes in has no mark.
  terminal.feed("\x1b[H\x1b[M");
  EXPECT_EQ(marker(2), 0);
}

TEST(TermState, ScrollsTheView) {
  TestTerminal terminal(6, 2, 4);
  terminal.feed("a\r\nb\r\nc\r\nd\r\ne\r\nf");
  // Only 4 of the 10 lines exist in the history; the 6 that weren't used are returned.
  EXPECT_EQ(terminal.term.scroll_display(10), 6);
  EXPECT_EQ(terminal.term.grid().display_offset(), 4);
  EXPECT_EQ(terminal.term.scroll_display(-1), 0);
  terminal.feed("\r\ng");
  // The offset was 3. The new line pushes the text up by one, and the offset follows.
  EXPECT_EQ(terminal.term.grid().display_offset(), 4) << "it stays on its text";
  EXPECT_EQ(terminal.term.scroll_display(-2'000'000'000), -1'999'999'996);
}

TEST(TermState, IsTheSameForEverySplitOfTheOutput) {
  for (unsigned seed = 1; seed <= 200; ++seed) {
    const std::string output = random_output(seed, 400);
    TestTerminal whole(20, 6, 10);
    whole.feed(output);
    std::minstd_rand random(seed);
    TestTerminal parts(20, 6, 10);
    for (std::string_view rest = output; !rest.empty();) {
      // Odd seeds cut after 1 to 3 bytes, often inside an escape sequence or a character; even
      // seeds after up to 100.
      std::string_view part = rest.substr(0, 1 + random() % (seed % 2 ? 3 : 100));
      parts.feed(part);
      rest.remove_prefix(part.size());
    }
    ASSERT_EQ(parts.all_text(), whole.all_text()) << "seed " << seed;
    ASSERT_EQ(parts.cursor(), whole.cursor()) << "seed " << seed;
    ASSERT_EQ(parts.term.mode(), whole.term.mode()) << "seed " << seed;
    for (int line = 0; line < 6; ++line) {
      auto looks = [&](const TestTerminal& terminal) {
        auto row = terminal.term.grid().row(line).cells();
        std::vector<Cell> cells(row.begin(), row.end());
        // Left out of the comparison; zero-width characters are compared through `all_text` above.
        for (Cell& cell : cells) cell.extra = 0;
        return cells;
      };
      ASSERT_EQ(looks(parts), looks(whole)) << "seed " << seed;
    }
  }
}

}  // namespace
}  // namespace brindle_terminal
