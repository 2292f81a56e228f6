/*
 * Prints to a terminal as programs do and compares what is drawn in place of its rows. The
 * expected strings have one entry for each item: its place in pixels, then plain text or a
 * formula's source in brackets, with the lowest block first. Their numbers follow from cells of 10
 * by 20 pixels and pictures 10 pixels wide for each byte of source, so a formula of 11 bytes on a
 * line of its own stands at (400 - 110) / 2 = 145. The tests at the end scroll through longer
 * texts and compare the formulas' places before and after.
 */
#include "corvel/formulas/formula_screen.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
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
  // As source the formula takes 6 columns, as a picture 20 pixels, so the text after it moves up
  // from 100 to 60.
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
  // Without a blank row below, the picture goes up by 8 pixels, from 30 to 22.
  EXPECT_EQ(seen_after("It is\n\n$$\\frac{a}{b}$$\nof all.\n$ "),
            "145,22 " + fraction + "0,60 of all.\n")
      << "it moves to where there is room";
  EXPECT_EQ(seen_after("It is\n  $$\n  \\frac{a}{b}\n  $$\nof all.\n$ "),
            "0,0 It is\n115,30 [\n  \\frac{a}{b}\n  ]\n0,80 of all.\n");
  // Their sources are two rows apart, which is 40 pixels, but the pictures only 38, and the first
  // begins 2 pixels above the block.
  EXPECT_EQ(seen_after("$$\\frac{a}{b}$$\n\n$$\\frac{c}{d}$$\n\n$$\\frac{e}{f}$$\n\n$ "),
            "145,-2 [\\frac{a}{b}]\n145,36 [\\frac{c}{d}]\n145,74 [\\frac{e}{f}]\n")
      << "two of them share a row";
}

TEST(FormulaScreen, SetsFormulasSmallerWhereRowsAreFew) {
  // No blank row is beside it, so it gets a picture for a single row, which still reaches a little
  // beyond: the row begins at 20, the picture at 18.
  EXPECT_EQ(seen_after("It is\n$$\\frac{a}{b}$$\nof all.\n$ "),
            "0,0 It is\n145,18 [\\frac{a}{b}]\n0,40 of all.\n");
  EXPECT_EQ(seen_after("1. $$\\frac{a}{b}$$\n2. \\(x\\)\n$ "),
            "0,0 1. \n30,-3 [\\frac{a}{b}]\n0,20 2. \n30,21 [x]\n");
  // The one in the middle has no blank row, so all three stay in their own rows, 20 pixels apart.
  // Each of the two in the next case has one, and they are 38 apart.
  EXPECT_EQ(seen_after("They are\n\n$$\\frac{a}{b}$$\n$$\\frac{c}{d}$$\n$$\\frac{e}{f}$$\n\n$ "),
            "145,38 [\\frac{a}{b}]\n145,58 [\\frac{c}{d}]\n145,78 [\\frac{e}{f}]\n")
      << "also those that would have room, to look like the others";
  EXPECT_EQ(seen_after("They are\n\n$$\\frac{a}{b}$$\n$$\\frac{c}{d}$$\n\n$ "),
            "145,22 [\\frac{a}{b}]\n145,60 [\\frac{c}{d}]\n");
}

TEST(FormulaScreen, WrapsLinesAtWords) {
  // After the blank that follows "seven" the line has reached 360, and "eight" would end at 410,
  // beyond the 400 pixels of the screen.
  EXPECT_EQ(seen_after("one two three four five six \\(x\\) seven eight nine\n\n$ "),
            "0,0 one two three four five six \n"
            "280,1 [x]\n"
            "290,0  seven \n"
            "0,20 eight nine\n");
  // The opening bracket alone would fit at 360, but it isn't parted from the formula and the signs
  // after it: 10 + 20 + 20 pixels would end at 410.
  EXPECT_EQ(seen_after("one two three four five six \\(x\\) seven (\\(ab\\)), nine\n\n$ "),
            "0,0 one two three four five six \n"
            "280,1 [x]\n"
            "290,0  seven \n"
            "0,20 (\n"
            "10,21 [ab]\n"
            "30,20 ), nine\n");
}

/// The text without blanks.
std::string ink_of(std::string_view text) {
  // Blanks and line feeds may change where lines are broken anew, so only the other characters can
  // be compared.
  std::string ink;
  std::ranges::copy_if(text, std::back_inserter(ink), [](char c) { return c != ' ' && c != '\n'; });
  return ink;
}

TEST(FormulaScreen, LosesNoTextWhereverLinesBreak) {
  constexpr std::string_view parts[] = {
      "a ",  "word ",    "longer-word ", "(",          "). ", "  ",    "| ",
      "端 ", "\\(x\\) ", "\\(abcdef\\)", "\\(ab\\), ", "\n",  "$$y$$ "};
  // Without a seed from outside, the generator gives the same texts in each run, so a failure can
  // be repeated.
  std::minstd_rand random;
  for (int round = 0; round < 300; ++round) {
    // A formula at the start makes sure that there's a block to look at, whatever parts follow.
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
      // The baseline tells the row, since a picture may begin above the row that it belongs to.
      const int own_row = item.baseline / 20;
      if (own_row > row) x = 0;
      ASSERT_GE(own_row, row) << output << desk.seen();
      // Laid out anew, the text may not need more rows than its source had, or it would cover what
      // comes after it.
      ASSERT_LT(own_row, static_cast<int>(block.end_row - block.first_row)) << output;
      ASSERT_GE(item.x, x) << output << desk.seen();
      row = own_row;
      x = item.x + item.width;
      // The 30 columns of this desk are 300 pixels.
      ASSERT_LE(x, 300) << output << desk.seen();
    }
    ASSERT_EQ(ink_of(text), ink_of(block.text)) << output;
  }
}

TEST(FormulaScreen, HidesNothingThatWasPrintedBefore) {
  // Programs that wrap their text themselves fill their rows.
  std::string rows = "WARNING\n";
  // Eight words and the blanks between them are 39 of the 40 columns. The rows have to stay apart,
  // so the last line is still in row 5, at 100.
  for (int row = 0; row < 4; ++row) rows += "word word word word word word word word\n";
  const std::string text = seen_after(rows + "here \\(n\\).\n$ ");
  EXPECT_TRUE(text.starts_with("0,0 WARNING\n0,20 word")) << text;
  EXPECT_TRUE(text.ends_with("50,101 [n]\n60,100 .\n")) << text;
}

TEST(FormulaScreen, LeavesOnlyThoseTextThatHaveNoRoom) {
  const std::string high = "\\frac{\\frac{\\frac{a}{b}}{c}}{d}";
  // What stays text keeps its columns: 35 for the source and one for the blank, so the next
  // formula follows at 360.
  EXPECT_EQ(seen_after("one\n\\(" + high + "\\) \\(x\\)\n$ "),
            "0,0 one\n0,20 \\(" + high + "\\) \n360,21 [x]\n");
  EXPECT_EQ(seen_after("one\n$$" + high + "$$\n\\(x\\)\n$ "),
            "0,0 one\n0,20 $$" + high + "$$\n0,41 [x]\n");
}

TEST(FormulaScreen, LeavesTextThatIsNoFormulaOrDoesNotFit) {
  EXPECT_EQ(seen_after("$$\\foo{x}$$\n$ "), "");
  EXPECT_EQ(seen_after("$$x$$\n"), "195,0 [x]\n") << "no prompt is needed";
  // The cursor is still in the row of the formula here, while the line feed in the case above has
  // moved it on.
  EXPECT_EQ(seen_after("$$x$$"), "") << "being typed";
}

TEST(FormulaScreen, ShowsSeveralBlocks) {
  const std::string lowest = "$ b\n\\(y\\)\n$ ";
  // The formula in row 3 is named before that in row 1, as the lower block comes first.
  EXPECT_EQ(seen_after("$ a\n\\(x\\)\n" + lowest), "0,61 [y]\n0,21 [x]\n");
  EXPECT_EQ(seen_after("$ a\n$$\\frac{a}{b}$$\n" + lowest), "0,61 [y]\n145,18 [\\frac{a}{b}]\n");
  EXPECT_EQ(seen_after("$ a\n\n$$\n\\frac{a}{b}\n$$\n" + lowest),
            "0,121 [y]\n135,50 [\n\\frac{a}{b}\n]\n");
  const std::string wide(41, 'X');
  // With its delimiters the source has 45 columns and fills two rows, which puts the last formula
  // a row lower, at 81. The picture of 410 pixels is wider than the screen, so it begins at the
  // left edge instead of at -5.
  EXPECT_EQ(seen_after("$ a\n$$" + wide + "$$\n" + lowest), "0,81 [y]\n0,30 [" + wide + "]\n");
}

TEST(FormulaScreen, ReadsOnlyPlainText) {
  // A case each for a background, hidden text, a turned reading direction, a link, a colour given
  // by its three parts, and the shell's mark for a prompt.
  for (const char* row : {"\x1b[41m\\(x\\)\x1b[m", "\x1b[8m\\(x\\)\x1b[m", "a\u202Eb \\(x\\)",
                          "\x1b]8;;http://a\x1b\\\\(x\\)\x1b]8;;\x1b\\",
                          "\x1b[38;2;17;19;21m\\(x\\)\x1b[m", "\x1b]133;A\x07\\(x\\)"})
    EXPECT_EQ(seen_after(std::string(row) + "\n$ "), "") << row;
  EXPECT_EQ(seen_after("\x1b[1;31m\\(x\\)\x1b[m\n$ "), "0,1 [x]\n") << "bold and in colour";
}

TEST(FormulaScreen, KnowsCodeBlocksByTheirBeginning) {
  const std::string block = "```\n# install\n\\(a\\)\n```\n\n\\(b\\)\n";
  EXPECT_EQ(seen_after(block + "$ "), "0,101 [b]\n");
  // Seven rows in a view of 5: the line that opens the block is two rows above it, and the formula
  // moves from row 5 to row 3.
  EXPECT_EQ(seen_after(block + "$ ", 5), "0,61 [b]\n") << "its first line has scrolled away";
  EXPECT_EQ(seen_after("```\nme@host:~$ cat\n\\(b\\)\nme@host:~$ "), "0,41 [b]\n")
      << "a prompt ends it";
  EXPECT_EQ(seen_after("````\n```\n\\(a\\)\n````\n\n\\(b\\)\n$ "), "0,101 [b]\n")
      << "a shorter line doesn't";
  EXPECT_EQ(seen_after("~~~\n\\(a\\)\n```\n\\(a\\)\n~~~ x\n\\(a\\)\n$ "), "")
      << "nor do other signs";
}

TEST(FormulaScreen, CopiesTheCodeThatStandsBetweenFormulas) {
  const std::string answer = "It is \\(a\\)\n```\n# install\nmake\n```\nand \\(b\\)";
  FormulaDesk desk(40, 8);
  desk.print(answer + "\n$ ");
  EXPECT_EQ(desk.frame.panel->source(), answer);
}

TEST(FormulaScreen, LeavesCommandsThatAreLongerThanARow) {
  const std::string command = "printf '%s and a few more words' 'a \\(b*\\) c'\n";
  // The prompt takes 11 columns, so the command goes on in a second row, and the formula is in
  // that one, where nothing looks like a command.
  EXPECT_EQ(seen_after("me@host:~$ " + command + "$ "), "");
  EXPECT_EQ(seen_after("\x1b]133;A\x07: \x1b]133;B\x07" + command + "$ "), "")
      << "the shell marks it";
  // The command takes two rows of the four, and the view has only three, so the row with the
  // prompt is out of sight.
  EXPECT_EQ(seen_after("me@host:~$ " + command + "\\(x\\)\n$ ", 3), "0,21 [x]\n")
      << "it begins above the view";
}

TEST(FormulaScreen, KnowsLinesByTheirBeginningAndNotByThatOfARow) {
  const std::string row = "this is a line that fills its whole row ";  // 40 columns
  for (const std::string& next : {"> 5 or ", "# 5 or ", "```or``` "}) {
    // The second part begins at the left edge of a row, where its first signs could be taken for a
    // prompt or a fence, but it's in the middle of a line.
    FormulaDesk desk(40, 8);
    desk.print(row + next + "\\(x\\) is it, and so is another one\n\\(y\\)\n$ ");
    EXPECT_EQ(desk.formulas(), 2u) << next << desk.seen();
  }
}

TEST(FormulaScreen, LeavesCommandsOfSeveralLinesAsFarAsTheShellMarksThem) {
  // Of these marks, A stands where a prompt begins, B where the command after it does, and C where
  // its output does.
  const std::string prompt = "\x1b]133;A\x07: \x1b]133;B\x07";
  const std::string output = "\x1b]133;C\x07";
  const std::string command = prompt + "true &&\ntest \\(a\\)\n";
  EXPECT_EQ(seen_after(command + output + "\\(x\\)\n" + prompt), "0,41 [x]\n");
  EXPECT_EQ(seen_after(command + output + command + "ls"), "") << "still typed";
  // Two rows of the first command, an empty prompt and the one that runs leave the formula in row
  // 4: 4 * 20 + 1 = 81.
  EXPECT_EQ(seen_after(command + output + prompt + "\n" + prompt + "ls\n" + output + "\\(x\\)\n"),
            "0,81 [x]\n")
      << "one that printed nothing, and one that runs";
  EXPECT_EQ(seen_after(prompt + "ls\n\\(x\\)\n" + prompt + "ls\n\\(y\\)\n"), "0,61 [y]\n0,21 [x]\n")
      << "it tells only where its prompts are";
  std::string lines = "first\n";
  for (int line = 0; line < headless::Terminal::glass_history; ++line) lines += "more\n";
  // The first command is lost in two ways: cleared together with the screen and the history, or
  // pushed out by one line more than the history keeps.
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
  EXPECT_EQ(seen_after("\\(a\x1b[32mb\x1b[m\\) \\(y\\)\n$ "), "0,0 \\(ab\\) \n70,1 [y]\n")
      << "a part of it is marked, as in a diff of words";
}

// ---- Programs that fill the screen ----

TEST(FormulaScreen, ShowsFormulasAboveTheInputOfAFullScreenProgram) {
  // Switches to the alternate screen, as programs do that fill it, and puts the cursor into its
  // upper left corner.
  const std::string full = "\x1b[?1049h\x1b[H";
  EXPECT_EQ(seen_after(full + "\\(x\\)\n\n╭──\n│ > "), "0,1 [x]\n");
  EXPECT_EQ(seen_after(full + "\\(x\\)\n$ "), "0,1 [x]\n") << "a shell in it";
  EXPECT_EQ(seen_after(full + "\\(x\\)\nme@host:~$ "), "0,1 [x]\n");
  EXPECT_EQ(seen_after(full + "\\(a\\)\n```\n\n\\(x\\)\n$ "), "0,61 [x]\n") << "below code";
  EXPECT_EQ(seen_after(full + "\\(x\\)\n\n```\n\\(a\\)\n$ "), "0,1 [x]\n") << "above it";
  // 34 columns to the right and 6 signs in reverse video make 40, so the sign ends at the right
  // edge of the first row.
  EXPECT_EQ(seen_after(full + "\x1b[34C\x1b[7m[2/31]\x1b[m\r\n\r\n\\(x\\)"), "0,41 [x]\n")
      << "somebody reads back in tmux";
  const std::string file = full + "# Title\n\\(x\\)\n$ ls\n> quote\n\n$$y$$";
  // The text is that of the next case, but the cursor has gone back to the top, so all of it
  // stands from the cursor on.
  EXPECT_EQ(seen_after(file + "\x1b[H"), "") << "an editor";
  EXPECT_EQ(seen_after(file), "") << "whose cursor is in a formula";
}

TEST(FormulaScreen, UsesBlankRowsAboveTheCursorOfAFullScreenProgram) {
  const std::string full = "\x1b[?1049h\x1b[H";
  // Between the source in row 1 and the cursor in row 5 are three blank rows, and the picture is
  // drawn there: 38 is 2 pixels above row 2. The next case has a single blank row, which isn't
  // enough.
  EXPECT_EQ(seen_after(full + "\n$$\\frac{a}{b}$$\n\n\n\n"), "145,38 [\\frac{a}{b}]\n");
  EXPECT_EQ(seen_after(full + "\n$$\\frac{a}{b}$$\n\n"), "") << "too few of them";
  // Seven rows in a view of 4 leave three above it, so the picture has the same place in the text
  // as before: 38 - 60 = -22.
  EXPECT_EQ(seen_after("\x1b[?1000h\n$$\\frac{a}{b}$$\n\n\n\n\n", 4), "145,-22 [\\frac{a}{b}]\n")
      << "its source lies above the view";
  EXPECT_EQ(seen_after(full + "text\n$$\\frac{a}{b}$$\n\n\n\n"), "") << "a part of a text";
  EXPECT_EQ(seen_after(full + "`\n\n$$x$$\n\n\n\n"), "");
}

// ---- Tables ----

TEST(FormulaScreen, KeepsColumns) {
  // The second bar keeps the column of its source, 2 + 5 + 1 = 8, though the picture takes one
  // column instead of five. In the row below it's 2 + 7 + 1 = 10.
  EXPECT_EQ(seen_after("| \\(x\\) | one |\n| \\(y_1\\) | two |\n$ "),
            "0,0 | \n20,1 [x]\n30,0  \n80,0 | one |\n"
            "0,20 | \n20,21 [y_1]\n50,20  \n100,20 | two |\n");
  EXPECT_EQ(seen_after("\\(x\\)   \\(y\\)   two words\n$ "),
            "0,1 [x]\n10,0    \n80,1 [y]\n90,0    \n160,0 two words\n");
  // Two blanks after a full stop make no column, so the text closes up to the picture at 60.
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
  // One byte at a time, so that every half-printed state is seen. The answer and the cursor's row
  // need 14 of the 16 rows, so no formula is lost by scrolling.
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
    // The last of the 6 rows has the cursor, which leaves 5 for formulas.
    EXPECT_EQ(std::ranges::count(text, '['), std::min(line + 1, 5)) << line;
  }
  // The 300 lines have only 100 different formulas, so the last 200 lines find theirs in the
  // cache.
  EXPECT_EQ(desk.typeset, 100);
}

// ---- The terminal scrolls ----

/// The formulas that are seen, by their source: where they are in the text, and their height.
using Places = std::map<std::string, std::array<int, 3>>;
// Sources serve as keys, so a text for this may not have the same formula twice in one view.
Places places(const FormulaDesk& desk) {
  Places places;
  for (const FormulaPlacement& placed : desk.blocks()) {
    for (const FlowItem& item : placed.block->items) {
      // Going back by a line moves everything 20 pixels down in the view. Taking that off again
      // gives a place in the text, which stays the same however far it's scrolled.
      const int y = placed.top + item.y - placed.offset - 20 * desk.view.scrollback();
      if (item.formula && placed.shows(item))
        EXPECT_TRUE(places.emplace(item.text, std::array{item.x, y, item.height}).second);
    }
  }
  return places;
}

/// Each kind of formula over and over, but none of them twice.
std::string long_answer() {
  // A part has nine formulas, from a to i, and two more in its code that must not be found.
  std::string answer;
  for (int part = 0; part < 12; ++part)
    answer += fmt::format(
        "## Part {0}\n\nThe \\(a_{{{0}}}\\) of all that is seen (\\(b_{{{0}}}\\)) is in no row "
        "longer than \\(c_{{{0}}}\\) rows.\n\n\\[\nd_{{{0}}} = \\frac{{a}}{{b}}\n\\]\n\nand\n\n"
        "$$e_{{{0}}} = \\frac{{a}}{{b}}$$\n\n$$f_{{{0}}} = \\frac{{a}}{{b}}$$\n\n"
        "```python\n# code: \\(code_{{{0}}}\\)\n\nof \\(code_{{{0}}}\\) lines\n```\n"
        "1. $$g_{{{0}}}$$\n2. \\(h_{{{0}}}\\)\n$$i_{{{0}}}$$\n\n",
        part);
  return answer;
}

class ScrolledFormulas : public testing::Test {
 protected:
  static constexpr int rows = 11;

  /// A line further. What is in view before and afterwards stays where it is in the text.
  void turn_wheel(int lines) {
    const Places before = places(desk);
    const int old_top = -20 * desk.view.scrollback();
    desk.scroll(lines);
    const Places now = places(desk);
    // The lower one of the two upper edges. From 5 to 6 lines back they are -100 and -120, and the
    // 10 rows from -100 on are in both views.
    const int top = std::max(old_top, -20 * desk.view.scrollback());
    // Compared both ways round, to notice formulas that vanish as well as those that appear.
    for (const auto& [some, others] : {std::pair(&before, &now), std::pair(&now, &before)}) {
      for (const auto& [formula, place] : *some) {
        const auto found = others->find(formula);
        // A formula that lies wholly in the shared rows has to be in both views. One that an edge
        // cuts may come or go, but if it's in both, its place has to be the same.
        const bool stays = place[1] >= top && place[1] + place[2] <= top + 20 * (rows - 1);
        if (found != others->end() || stays)
          ASSERT_TRUE(found != others->end() && found->second == place)
              << formula << " at " << place[0] << "," << place[1] << ", " << desk.view.scrollback()
              << " lines back\n"
              << desk.seen();
      }
    }
  }
  int history() { return desk.terminal->lock()->term().grid().history_size(); }

  FormulaDesk desk{40, rows};
};

TEST_F(ScrolledFormulas, StayWhereTheyAreInTheText) {
  desk.print(long_answer() + "$ ");
  for (int columns : {40, 33}) {
    // With fewer columns the lines break at other places, so the same text is checked with other
    // rows.
    ASSERT_TRUE(desk.terminal->lock()->resize(columns, rows));
    desk.layout.metrics.cols = static_cast<uint16_t>(columns);
    desk.show();
    const Places at_the_end = places(desk);
    Places all;
    for (int lines : {1, -1}) {
      // Back to the oldest line first, then forward again to the end.
      for (int i = history(); i > 0; --i) {
        ASSERT_NO_FATAL_FAILURE(turn_wheel(lines));
        all.merge(places(desk));
      }
    }
    EXPECT_EQ(places(desk), at_the_end);
    EXPECT_EQ(all.size(), 12u * 9) << "each was seen, and no code";
  }
}

TEST_F(ScrolledFormulas, StayWhileAnAnswerGrows) {
  const std::string answer = long_answer();
  const size_t half = answer.size() / 2;
  desk.print(answer.substr(0, half));
  desk.scroll(12);
  const std::string seen = desk.seen();
  // Pieces of 7 bytes cut formulas in two, so unfinished ones keep arriving below the view, which
  // is 12 lines back and 11 rows high.
  for (size_t at = half; at < answer.size(); at += 7) {
    desk.print(answer.substr(at, 7));
    ASSERT_EQ(desk.seen(), seen);
  }
  for (int i = history(); i > 0; --i) ASSERT_NO_FATAL_FAILURE(turn_wheel(-1));
}

TEST_F(ScrolledFormulas, NeedNoFrameForTextBelowTheView) {
  for (const std::string& line : {"\n", "\\(x\\)\n"}) {
    // After 55 lines the view goes back by its whole height, so the row that is written to next is
    // just out of sight.
    for (int i = 0; i < 5 * rows; ++i) desk.print(line);
    desk.scroll(rows);
    const headless::Terminal::Lock state = desk.terminal->lock();
    state->feed_bytes("50 %", {});
    const bool changed = desk.view.sync(*state);
    EXPECT_FALSE(desk.screen.read(*state, changed) || changed) << line;
  }
}

TEST_F(ScrolledFormulas, AreThereHoweverLongTheirParagraphIs) {
  std::string lines;
  // A line has 44 columns and so takes two rows, which leaves at least five formulas in each view
  // of 11 rows.
  for (int line = 0; line < 100; ++line)
    lines += "for all \\(x\\) it is a `longer piece of code`\n";
  desk.print(lines);
  for (int i = history(); i > 0; --i) {
    EXPECT_GE(desk.formulas(), 5u) << i;
    desk.scroll(1);
  }
}

TEST_F(ScrolledFormulas, AreThereAsSoonAsTheirEndHasArrivedBelowTheView) {
  desk.print(std::string(rows, '\n') + "\\[\n\\frac{a}{b}\n");
  desk.scroll(2);
  EXPECT_EQ(desk.seen(), "");
  desk.print("\\]");
  EXPECT_EQ(desk.seen(), "") << "the line may go on";
  desk.print("\n");
  // Its three rows begin at 200, with the last row of the view. The picture stands in the middle
  // of them, and so begins at 210.
  EXPECT_EQ(desk.seen(), "135,210 [\n\\frac{a}{b}\n]\n");
}

TEST_F(ScrolledFormulas, AreCutByTheEdgesLikePictures) {
  desk.print(std::string(rows, '\n') + "\\[\n\\frac{a}{b}\n\\]\nof \\(\\frac{c}{d}\\)\n");
  const std::string formula = "[\n\\frac{a}{b}\n]\n";
  const std::string line = "0,180 of \n30,177 [\\frac{c}{d}]\n";
  EXPECT_EQ(desk.seen(), "135,130 " + formula + line);
  desk.scroll(2);
  // The view ends at 220. The line below begins right there, and its fraction at 217, but those 3
  // pixels don't bring it into view.
  EXPECT_EQ(desk.seen(), "135,170 " + formula) << "the one below it only reaches into the view";
  desk.scroll(2);
  EXPECT_EQ(desk.seen(), "135,210 " + formula);
  EXPECT_EQ(desk.frame.panel->source(), "\\[\n\\frac{a}{b}\n\\]") << "copied as a whole";
  desk.print(std::string(8, '\n'));
  // The view was 4 lines back, and 8 new ones make 12, so this returns to the end.
  desk.scroll(-rows - 1);
  EXPECT_EQ(desk.seen(), "135,-30 " + formula + "0,20 of \n30,17 [\\frac{c}{d}]\n");
}

TEST_F(ScrolledFormulas, AreCopiedWithTheLinesThatAreSeen) {
  // No whole number of pixels, so that rounding at an edge would show as a line too many or too
  // few.
  desk.layout.metrics.row_pitch = 22.5;
  for (int line = 0; line < 30; ++line) desk.print("of \\(x\\)\n");
  for (int i = history(); i > 0; --i) {
    desk.scroll(1);
    EXPECT_EQ(std::ranges::count(desk.frame.panel->source(), '\n'), rows - 1) << i;
  }
}

/// Longer than the view.
std::string code_block() {
  std::string code = "```\n";
  for (int line = 0; line < 20; ++line) code += "\\(code\\)\n";
  return code + "```\n";
}

TEST_F(ScrolledFormulas, KnowWhichLinesOfTheHistoryAreCode) {
  desk.print("\\(a\\)\n" + code_block() + "\\(b\\)\n");
  EXPECT_TRUE(desk.seen().ends_with("[b]\n")) << desk.seen();
  for (int i = history(); i > 0; --i) {
    desk.scroll(1);
    EXPECT_FALSE(desk.seen().contains("[code]")) << i;
  }
  EXPECT_TRUE(desk.seen().starts_with("0,1 [a]\n")) << desk.seen();

  // The history loses the first line of the block, and nothing else of it.
  const int lines = headless::Terminal::glass_history + rows - 21;
  for (int line = 1; line < lines; ++line) desk.print("\n");
  desk.scroll(headless::Terminal::glass_history);
  // The line that opens the block has left the history, but those after it still count as code.
  EXPECT_EQ(desk.seen(), "");
  desk.scroll(-rows);
  EXPECT_TRUE(desk.seen().ends_with("[b]\n")) << desk.seen();
}

/// As programs do that keep a status line, and those that fill the screen.
TEST_F(ScrolledFormulas, ComeAgainAfterACodeBlockHoweverItLeavesTheScreen) {
  const std::string history(headless::Terminal::glass_history, '\n');
  const std::string lines(rows, '\n');
  // In the first case rows scroll within the upper 10 and leave the last one alone. In the second
  // the alternate screen comes and goes.
  for (const std::string& output :
       {"\x1b[1;10r\x1b[10;1H" + lines, "\x1b[?1049h" + lines + "\x1b[?1049l" + lines}) {
    desk.print(history + code_block());
    desk.print(output);
    desk.print("\\(a\\)\n");
    EXPECT_EQ(desk.formulas(), 1u) << desk.seen();
  }
}

TEST_F(ScrolledFormulas, ComeAgainAfterTheHistoryWasCleared) {
  desk.print("$ cat\n" + code_block() + "$ clear\n");
  desk.print("\x1b[H\x1b[2J\x1b[3J$ cat\n\\(a\\)\n$ ");
  EXPECT_EQ(desk.seen(), "0,21 [a]\n");
  std::string lines;
  for (int line = 0; line < rows; ++line) lines += "\\(a\\)\n";
  desk.print(lines);
  // Each row has a formula but the last, where the cursor is.
  EXPECT_EQ(desk.formulas(), rows - 1u);
  desk.print(code_block());
  desk.print("\x1b\x63" + lines);  // a reset
  EXPECT_EQ(desk.formulas(), rows - 1u) << "in the same frame";
}

TEST_F(ScrolledFormulas, StayWhereTheyWereMovedIfTheyAreTooWide) {
  const std::string wide = "$$" + std::string(45, 'X') + "$$\n";
  // The line feeds put the cursor into the last row, so that any further one scrolls the text.
  desk.print("abc\n" + wide + "$ ls\n\\(a\\)\n$ " + std::string(rows - 6, '\n'));
  // The lowest block comes first, so the wide formula is in the second.
  auto wide_block = [&] { return desk.blocks().at(1).block; };
  auto move = [&](int y, int pixels) {
    const bool has_moved = desk.screen.move_sideways(*wide_block(), y, pixels);
    desk.show();
    return has_moved;
  };
  EXPECT_FALSE(move(5, -100)) << "not the text above it";
  EXPECT_TRUE(move(30, -10));
  EXPECT_EQ(wide_block()->items.back().x, -10);
  desk.print("\n\n");
  // The text has scrolled by two rows, and the move has stayed with its line.
  EXPECT_EQ(wide_block()->items.back().x, -10);
  desk.scroll(1);
  EXPECT_TRUE(move(30, -100));
  // A picture of 450 pixels on 400 has 50 to move, so a step of -100 stops there, and the next one
  // changes nothing.
  EXPECT_EQ(wide_block()->items.back().x, 400 - 450);
  EXPECT_FALSE(move(30, -100));
}

}  // namespace
}  // namespace corvel
