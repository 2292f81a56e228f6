#include "corvel/formulas/formula_screen.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <random>

#include "corvel/formulas/testing/formula_desk.h"

namespace corvel {
namespace {

/// What a screen of 40 columns and some rows shows of its formulas.
std::string seen_after(std::string_view output, int rows = 8) {
  FormulaDesk desk(40, rows);
  desk.print(output);
  return desk.seen();
}

// ---- Where formulas are shown ----

TEST(FormulaScreen, SetsFormulasIntoTheTextAround) {
  EXPECT_EQ(seen_after("say \\(xy\\) is\n$$z$$\n\n$ "),
            "0,0 say \n"
            "40,1 [xy]\n"
            "60,0  is\n"
            "195,20 [z]\n");
  EXPECT_EQ(seen_after("sum\n$$\n\\frac{a}{b}\n$$\nend\n$ "),
            "0,0 sum\n"
            "135,30 [\n\\frac{a}{b}\n]\n"
            "0,80 end\n")
      << "in the middle of its rows";
  EXPECT_EQ(seen_after("a $$z$$ b\n\nc\n$ "), "0,0 a \n20,1 [z]\n30,0  b\n")
      << "beside text it's a part of it";
}

TEST(FormulaScreen, GivesFormulasOfTheirOwnTheBlankRowsBesideThem) {
  const std::string fraction = "[\\frac{a}{b}]\n";
  EXPECT_EQ(seen_after("It is\n\n$$\\frac{a}{b}$$\n\nof all.\n$ "), "145,30 " + fraction);
  EXPECT_EQ(seen_after("1. It is\n\n   $$\\frac{a}{b}$$\n\n   of \\(n\\).\n$ "),
            "145,30 " + fraction + "0,80    of \n60,81 [n]\n70,80 .\n");
  EXPECT_EQ(seen_after("It is\n\n$$\\frac{a}{b}$$\nof all.\n$ "),
            "145,22 " + fraction + "0,60 of all.\n")
      << "it moves to where there is room";
  EXPECT_EQ(seen_after("It is\n  $$\n  \\frac{a}{b}\n  $$\nof all.\n$ "),
            "0,0 It is\n115,30 [\n  \\frac{a}{b}\n  ]\n0,80 of all.\n");
  EXPECT_EQ(seen_after("$$\\frac{a}{b}$$\n\n$$\\frac{c}{d}$$\n\n$$\\frac{e}{f}$$\n\n$ "),
            "145,-2 [\\frac{a}{b}]\n145,36 [\\frac{c}{d}]\n145,74 [\\frac{e}{f}]\n")
      << "two of them share a row";
}

TEST(FormulaScreen, SetsFormulasSmallerWhereRowsAreFew) {
  EXPECT_EQ(seen_after("It is\n$$\\frac{a}{b}$$\nof all.\n$ "),
            "0,0 It is\n145,18 [\\frac{a}{b}]\n0,40 of all.\n");
  EXPECT_EQ(seen_after("1. $$\\frac{a}{b}$$\n2. \\(x\\)\n$ "),
            "0,0 1. \n30,-3 [\\frac{a}{b}]\n0,20 2. \n30,21 [x]\n");
  EXPECT_EQ(seen_after("They are\n\n$$\\frac{a}{b}$$\n$$\\frac{c}{d}$$\n$$\\frac{e}{f}$$\n\n$ "),
            "145,38 [\\frac{a}{b}]\n145,58 [\\frac{c}{d}]\n145,78 [\\frac{e}{f}]\n")
      << "also those that would have room, to look like the others";
  EXPECT_EQ(seen_after("They are\n\n$$\\frac{a}{b}$$\n$$\\frac{c}{d}$$\n\n$ "),
            "145,22 [\\frac{a}{b}]\n145,60 [\\frac{c}{d}]\n");
}

TEST(FormulaScreen, WrapsLinesAtWords) {
  EXPECT_EQ(seen_after("one two three four five six \\(x\\) seven eight nine\n\n$ "),
            "0,0 one two three four five six \n"
            "280,1 [x]\n"
            "290,0  seven \n"
            "0,20 eight nine\n");
  EXPECT_EQ(seen_after("one two three four five six \\(x\\) seven (\\(ab\\)), nine\n\n$ "),
            "0,0 one two three four five six \n"
            "280,1 [x]\n"
            "290,0  seven \n"
            "0,20 (\n"
            "10,21 [ab]\n"
            "30,20 ), nine\n");
}

/// Its characters apart from blanks.
std::string ink_of(std::string_view text) {
  std::string ink;
  std::ranges::copy_if(text, std::back_inserter(ink), [](char c) { return c != ' ' && c != '\n'; });
  return ink;
}

TEST(FormulaScreen, LosesNoTextWhereverLinesBreak) {
  constexpr std::string_view parts[] = {
      "a ",  "word ",    "longer-word ", "(",          "). ", "  ",    "| ",
      "端 ", "\\(x\\) ", "\\(abcdef\\)", "\\(ab\\), ", "\n",  "$$y$$ "};
  std::minstd_rand random;
  for (int round = 0; round < 300; ++round) {
    std::string output = "\\(x\\) ";
    for (int part = 0; part < 40; ++part) output += parts[random() % std::size(parts)];
    FormulaDesk desk(30, 40);
    desk.print(output + "\n$ ");
    ASSERT_TRUE(desk.frame.panel) << output;
    const MathBlock& block = *desk.frame.panel->block;
    std::string text;
    int row = 0;
    int x = 0;
    for (const FlowItem& item : block.items) {
      text += item.text;
      const int own_row = item.baseline / 20;
      if (own_row > row) x = 0;
      ASSERT_GE(own_row, row) << output << desk.seen();
      ASSERT_LT(own_row, static_cast<int>(block.end_row - block.first_row)) << output;
      ASSERT_GE(item.x, x) << output << desk.seen();
      row = own_row;
      x = item.x + item.width;
      ASSERT_LE(x, 300) << output << desk.seen();
    }
    ASSERT_EQ(ink_of(text), ink_of(block.text)) << output;
  }
}

TEST(FormulaScreen, HidesNothingThatWasPrintedBefore) {
  // Programs that wrap their text themselves fill their rows.
  std::string rows = "WARNING\n";
  for (int row = 0; row < 4; ++row) rows += "word word word word word word word word\n";
  const std::string text = seen_after(rows + "here \\(n\\).\n$ ");
  EXPECT_TRUE(text.starts_with("0,0 WARNING\n0,20 word")) << text;
  EXPECT_TRUE(text.ends_with("50,101 [n]\n60,100 .\n")) << text;
}

TEST(FormulaScreen, LeavesOnlyThoseTextThatHaveNoRoom) {
  const std::string high = "\\frac{\\frac{\\frac{a}{b}}{c}}{d}";
  EXPECT_EQ(seen_after("one\n\\(" + high + "\\) \\(x\\)\n$ "),
            "0,0 one\n0,20 \\(" + high + "\\) \n360,21 [x]\n");
  EXPECT_EQ(seen_after("one\n$$" + high + "$$\n\\(x\\)\n$ "),
            "0,0 one\n0,20 $$" + high + "$$\n0,41 [x]\n");
}

TEST(FormulaScreen, LeavesTextThatIsNoFormulaOrDoesNotFit) {
  EXPECT_EQ(seen_after("$$\\foo{x}$$\n$ "), "");
  EXPECT_EQ(seen_after("$$x$$\n"), "195,0 [x]\n") << "no prompt is needed";
  EXPECT_EQ(seen_after("$$x$$"), "") << "being typed";
}

TEST(FormulaScreen, ShowsBlocksAboveTheLowestOnlyWhereTheyFit) {
  const std::string lowest = "$ b\n\\(y\\)\n$ ";
  EXPECT_EQ(seen_after("$ a\n\\(x\\)\n" + lowest), "0,61 [y]\n0,21 [x]\n");
  EXPECT_EQ(seen_after("$ a\n$$\\frac{a}{b}$$\n" + lowest), "0,61 [y]\n145,18 [\\frac{a}{b}]\n");
  EXPECT_EQ(seen_after("$ a\n\n$$\n\\frac{a}{b}\n$$\n" + lowest),
            "0,121 [y]\n135,50 [\n\\frac{a}{b}\n]\n");
  EXPECT_EQ(seen_after("$ a\n$$" + std::string(41, 'X') + "$$\n" + lowest), "0,81 [y]\n")
      << "too wide";
}

TEST(FormulaScreen, ReadsOnlyPlainText) {
  for (const char* row : {"\x1b[41m\\(x\\)\x1b[m", "\x1b[8m\\(x\\)\x1b[m", "a\u202Eb \\(x\\)",
                          "\x1b]8;;http://a\x1b\\\\(x\\)\x1b]8;;\x1b\\",
                          "\x1b[38;2;17;19;21m\\(x\\)\x1b[m", "\x1b]133;A\x07\\(x\\)"})
    EXPECT_EQ(seen_after(std::string(row) + "\n$ "), "") << row;
  EXPECT_EQ(seen_after("\x1b[1;31m\\(x\\)\x1b[m\n$ "), "0,1 [x]\n") << "bold and in colour";
}

TEST(FormulaScreen, KnowsCodeBlocksByTheirBeginning) {
  const std::string block = "```\n# install\n\\(a\\)\n```\n\n\\(b\\)\n";
  EXPECT_EQ(seen_after(block + "$ "), "0,101 [b]\n");
  EXPECT_EQ(seen_after(block + "$ ", 5), "0,61 [b]\n") << "its first line has scrolled away";
  EXPECT_EQ(seen_after("```\nme@host:~$ cat\n\\(b\\)\nme@host:~$ "), "0,41 [b]\n")
      << "a prompt ends it";
}

TEST(FormulaScreen, LeavesCommandsThatAreLongerThanARow) {
  const std::string command = "printf '%s and a few more words' 'a \\(b*\\) c'\n";
  EXPECT_EQ(seen_after("me@host:~$ " + command + "$ "), "");
  EXPECT_EQ(seen_after("\x1b]133;A\x07: \x1b]133;B\x07" + command + "$ "), "")
      << "the shell marks it";
  EXPECT_EQ(seen_after("me@host:~$ " + command + "\\(x\\)\n$ ", 3), "0,21 [x]\n")
      << "it begins above the view";
}

TEST(FormulaScreen, LeavesCommandsOfSeveralLinesAsFarAsTheShellMarksThem) {
  const std::string prompt = "\x1b]133;A\x07: \x1b]133;B\x07";
  const std::string output = "\x1b]133;C\x07";
  const std::string command = prompt + "true &&\ntest \\(a\\)\n";
  EXPECT_EQ(seen_after(command + output + "\\(x\\)\n" + prompt), "0,41 [x]\n");
  EXPECT_EQ(seen_after(command + output + command + "ls"), "") << "still typed";
  EXPECT_EQ(seen_after(command + output + prompt + "\n" + prompt + "ls\n" + output + "\\(x\\)\n"),
            "0,81 [x]\n")
      << "one that printed nothing, and one that runs";
  EXPECT_EQ(seen_after(prompt + "ls\n\\(x\\)\n" + prompt + "ls\n\\(y\\)\n"), "0,61 [y]\n0,21 [x]\n")
      << "it tells only where its prompts are";
  std::string lines = "first\n";
  for (int line = 0; line < headless::Terminal::glass_history; ++line) lines += "more\n";
  for (const std::string& lost : {"\x1b[H\x1b[2J\x1b[3J" + prompt, lines + prompt}) {
    FormulaDesk desk(40, 8);
    desk.print(prompt + "ls\n" + output);
    desk.print(lost + "true &&\ntest \\(a\\)\nls");
    EXPECT_EQ(desk.seen(), "") << "the command before has left the history";
  }
}

TEST(FormulaScreen, GivesFormulasTheColourOfTheirSource) {
  FormulaDesk desk(40, 8);
  desk.print("\x1b[31m\\(x\\)\x1b[m and \\(y\\)\n$ ");
  const std::vector<FlowItem>& items = desk.frame.panel->block->items;
  EXPECT_EQ(items.front().formula->key.ink, 0xE06C75u);
  EXPECT_EQ(items.back().formula->key.ink, 0xF2F5F6u);
  EXPECT_EQ(seen_after("\x1b[9m\\(x\\)\x1b[m \\(y\\)\n$ "), "0,0 \\(x\\) \n60,1 [y]\n")
      << "struck out, and seen to be";
}

// ---- Programs that fill the screen ----

TEST(FormulaScreen, ShowsFormulasAboveTheInputOfAFullScreenProgram) {
  const std::string full = "\x1b[?1049h\x1b[H";
  EXPECT_EQ(seen_after(full + "\\(x\\)\n\n╭──\n│ > "), "0,1 [x]\n");
  EXPECT_EQ(seen_after(full + "\\(x\\)\n$ "), "0,1 [x]\n") << "a shell in it";
  EXPECT_EQ(seen_after(full + "\\(x\\)\nme@host:~$ "), "0,1 [x]\n");
  const std::string file = full + "# Title\n\\(x\\)\n$ ls\n> quote\n\n$$y$$";
  EXPECT_EQ(seen_after(file + "\x1b[H"), "") << "an editor";
  EXPECT_EQ(seen_after(file), "") << "whose cursor is in a formula";
}

TEST(FormulaScreen, UsesBlankRowsAboveTheCursorOfAFullScreenProgram) {
  const std::string full = "\x1b[?1049h\x1b[H";
  EXPECT_EQ(seen_after(full + "\n$$\\frac{a}{b}$$\n\n\n\n"), "145,38 [\\frac{a}{b}]\n");
  EXPECT_EQ(seen_after(full + "\n$$\\frac{a}{b}$$\n\n"), "") << "too few of them";
  EXPECT_EQ(seen_after(full + "text\n$$\\frac{a}{b}$$\n\n\n\n"), "") << "a part of a text";
  EXPECT_EQ(seen_after(full + "`\n\n$$x$$\n\n\n\n"), "");
}

// ---- Tables ----

TEST(FormulaScreen, KeepsColumns) {
  EXPECT_EQ(seen_after("| \\(x\\) | one |\n| \\(y_1\\) | two |\n$ "),
            "0,0 | \n20,1 [x]\n30,0  \n80,0 | one |\n"
            "0,20 | \n20,21 [y_1]\n50,20  \n100,20 | two |\n");
  EXPECT_EQ(seen_after("\\(x\\)   \\(y\\)   two words\n$ "),
            "0,1 [x]\n10,0    \n80,1 [y]\n90,0    \n160,0 two words\n");
  EXPECT_EQ(seen_after("with \\(x\\).  Then\n$ "), "0,0 with \n50,1 [x]\n60,0 .  Then\n")
      << "a sentence begins";
}

// ---- What changes ----

TEST(FormulaScreen, TurnsNoFormulaBackIntoTextWhileAnAnswerGrows) {
  constexpr std::string_view answer =
      "For \\(n\\) it is\n\n\\[ \\frac{n}{2} \\]\n\nso \\(n\\) counts.\nThen\n"
      "\\[ \\frac{a}{b} \\]\nis left, and $$\\frac{c}{d}$$ too.\n\n1. \\(x\\)\n"
      "   $$\\frac{e}{f}$$\n\n2. \\(y\\)\n";
  FormulaDesk desk(40, 16);
  size_t most = 0;
  for (size_t at = 0; at < answer.size(); ++at) {
    desk.print(answer.substr(at, 1));
    EXPECT_GE(desk.formulas(), most) << desk.seen();
    most = std::max(most, desk.formulas());
  }
  EXPECT_EQ(most, 8u) << desk.seen();
}

TEST(FormulaScreen, TypesetsEachFormulaOnceWhileTextScrollsBy) {
  FormulaDesk desk(40, 6);
  for (int line = 0; line < 300; ++line) {
    // A word at a time.
    const std::string formula = fmt::format("\\(x_{}\\)", line % 100);
    desk.print("with ");
    desk.print(formula);
    desk.print(" and\n");
    const std::string text = desk.seen();
    EXPECT_EQ(std::ranges::count(text, '['), std::min(line + 1, 5)) << line;
  }
  EXPECT_EQ(desk.typeset, 100);
}

TEST(FormulaScreen, KeepsAFormulaWhoseFirstLineHasScrolledAway) {
  FormulaDesk desk(40, 5);
  desk.print("\n\n$$\n\\frac{a}{b}\n$$\nend\n");
  const std::string formula = "[\n\\frac{a}{b}\n]\n";
  EXPECT_EQ(desk.seen(), "135,10 " + formula + "0,60 end\n");
  desk.print("\n");
  EXPECT_EQ(desk.seen(), "135,0 " + formula + "0,40 end\n") << "it makes do with what is left";
  desk.print("$ b\n\\(y\\)\n");
  EXPECT_EQ(desk.seen(), "0,61 [y]\n") << "nothing of it is left";
}

TEST(FormulaScreen, StartsAnewForAnotherTerminal) {
  FormulaDesk desk(40, 5);
  desk.print("\\(x\\)\n");
  desk.screen.reader.shows_source = true;
  desk.terminal = headless::Terminal::create(40, 5).value();
  desk.print("text\n");
  EXPECT_EQ(desk.seen(), "");
  EXPECT_FALSE(desk.screen.reader.shows_source);
}

// ---- Somebody reads ----

class FormulaReaderTest : public testing::Test {
 protected:
  /// A paragraph of 12 lines on 5 rows, the last of which is a prompt.
  FormulaReaderTest() {
    for (int line = 0; line < 12; ++line) desk.print(fmt::format("line {} \\(x\\)\n", line));
    desk.print("$ ");
  }
  bool scroll(int pixels) {
    const bool moved = desk.screen.scroll(*desk.frame.panel, pixels);
    desk.show();
    return moved;
  }
  std::string first_line() {
    const std::string text = desk.seen();
    return text.substr(0, text.find('\n'));
  }

  FormulaDesk desk{40, 5};
};

TEST_F(FormulaReaderTest, GoesUpToTheBeginningAndBackToTheEnd) {
  EXPECT_EQ(first_line(), "0,0 line 8 ");
  EXPECT_TRUE(scroll(30));
  EXPECT_EQ(first_line(), "0,-10 line 6 ") << "out of the history";
  EXPECT_EQ(desk.screen.lines_above(*desk.frame.panel), 2);
  EXPECT_TRUE(scroll(1000));
  EXPECT_EQ(first_line(), "0,0 line 0 ");
  EXPECT_FALSE(scroll(30)) << "the terminal scrolls on";
  EXPECT_EQ(desk.screen.lines_above(*desk.frame.panel), 8);
  EXPECT_TRUE(scroll(-30));
  EXPECT_EQ(first_line(), "0,-10 line 1 ");
  EXPECT_TRUE(scroll(-1000));
  EXPECT_EQ(first_line(), "0,0 line 8 ");
  EXPECT_FALSE(desk.screen.reader.is_reading());
  EXPECT_FALSE(scroll(-30));
}

TEST_F(FormulaReaderTest, HasNothingToScrollWhereTheParagraphBeginsInView) {
  desk.print("\x1b[2J\x1b[Hone\n\n\\(x\\)\n$ ");
  EXPECT_FALSE(scroll(30));
  EXPECT_FALSE(desk.screen.reader.is_reading());
}

TEST_F(FormulaReaderTest, StaysUntilTheNextLine) {
  scroll(30);
  desk.print("ls");
  EXPECT_EQ(first_line(), "0,-10 line 6 ") << "typing changes nothing";
  desk.screen.reader.shows_source = true;
  desk.print("\nfile \\(y\\)\n$ ");
  EXPECT_FALSE(desk.screen.reader.is_reading());
  EXPECT_TRUE(desk.screen.reader.shows_source) << "but this is for good";
}

TEST_F(FormulaReaderTest, HidesNoNewText) {
  FormulaDesk desk(40, 12);
  desk.print("\x1b[?1049h\x1b[Hmean \\(x\\)\n\n$$y$$\n\nwhere \\(n\\)\n$ ");
  desk.screen.reader.place = FormulaReader::Place();
  desk.print("\x1b[6;1Hcounts\n$ ");
  EXPECT_TRUE(desk.screen.reader.place) << "the text has grown";
  EXPECT_TRUE(desk.seen().ends_with("0,100 counts\n")) << desk.seen();
  desk.print("\x1b[H\x1b[2Jnew 1\nnew 2\n$ ");
  EXPECT_EQ(desk.seen(), "");
  EXPECT_FALSE(desk.screen.reader.is_reading());
}

TEST_F(FormulaReaderTest, ForgetsTheLinesAboveTheViewWithItsPlace) {
  FormulaDesk desk(40, 4);
  desk.print("word\n\\[\n\\frac{a}{b}\n\\]\nend\n$ ");
  const std::string before = desk.seen();
  ASSERT_TRUE(before.ends_with("0,40 end\n")) << before;
  ASSERT_TRUE(desk.screen.scroll(*desk.frame.panel, 30));
  desk.show();
  EXPECT_NE(desk.seen(), before);
  desk.print("\x1b[3;1HEND\x1b[4;3H");
  EXPECT_EQ(desk.seen(), before.substr(0, before.size() - 4) + "END\n");
}

TEST_F(FormulaReaderTest, MovesAFormulaThatIsTooWide) {
  desk.print("\x1b[2J\x1b[Habc\n$$" + std::string(45, 'X') + "$$\n$ ");
  const FormulaPlacement panel = *desk.frame.panel;
  const FlowItem& formula = panel.block->items.back();
  EXPECT_FALSE(desk.screen.scroll_sideways(panel, 5, -100)) << "not the text above it";
  EXPECT_TRUE(desk.screen.scroll_sideways(panel, formula.y, -10));
  EXPECT_EQ(desk.screen.reader.sideways_offset(formula), 10);
  EXPECT_TRUE(desk.screen.scroll_sideways(panel, formula.y, -100));
  EXPECT_EQ(desk.screen.reader.sideways_offset(formula), 450 - 400);
  EXPECT_FALSE(desk.screen.scroll_sideways(panel, formula.y, -100));
}

}  // namespace
}  // namespace corvel
