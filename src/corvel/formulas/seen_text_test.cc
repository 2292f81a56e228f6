// Somebody drags over text and formulas: the terminal's own selection, where text stands elsewhere
// than in its cells.
#include "corvel/formulas/seen_text.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "corvel/formulas/testing/formula_desk.h"

namespace corvel {
namespace {

using vantor::Point;

// Plays a mouse on a desk of 40 by 10 cells, each 10 by 20 pixels, so the view is 400 by 200 and a
// point's row is its y / 20. The made-up pictures are 10 pixels wide for each character of the
// bare source: \(a\) fills five cells of the terminal but is drawn in 10 pixels, and the text
// behind it moves 40 to the left.
class SeenTextTest : public testing::Test {
 protected:
  // The point has to lie where the desk finds a text, since value() throws on none.
  PointedText at(Point point) { return desk.point_at(point).value(); }
  /// What it copies; "-" for nothing.
  std::string drag(Point from, Point to) {
    // Only the two ends of the drag are played, with no moves between them. The selection stays in
    // desk.view, where marked() reads it.
    vantor::ButtonPress press{.position = from};
    auto gesture = press_on_screen(desk.view, at(from), *desk.terminal, press, {});
    auto outcome =
        finish_selection_gesture(gesture.value(), desk.view, at(to), *desk.terminal, {}, {});
    auto* copied = std::get_if<CopyText>(&outcome);
    return copied ? copied->text : "-";
  }
  /// What is marked in the blocks, the highest first: "x,y width,height".
  std::string marked() {
    std::string text;
    for (const FormulaPlacement& placed : desk.blocks()) {
      // Boxes count from the block's own corner, of which `offset` pixels are hidden above the
      // view. The size therefore reaches from there to the lower edge of what is shown.
      const vantor::DeviceSize size{400, placed.offset + placed.height()};
      for (const auto& [corner, box] :
           desk.screen.text_of(*placed.block).boxes(desk.view.selection.value().range(), size))
        text += fmt::format("{},{} {}x{}\n", corner.x, placed.top + corner.y - placed.offset,
                            box.width, box.height);
    }
    return text;
  }

  FormulaDesk desk{40, 10};
};

TEST_F(SeenTextTest, ADragCopiesTheSourceOfWhatIsSeen) {
  desk.print(
      "above\n"
      "Part one \\(a\\) begins here.\n"  // 0,20: the formula has 10 pixels at 90
      "> a quote\n"
      "Part two \\(b\\) ends here.\n"
      "\n"
      "$$c$$\n"  // at 195
      "$ ");
  ASSERT_EQ(desk.blocks().size(), 2u) << desk.seen();
  struct Case {
    const char* name;
    Point from, to;
    const char* copied;
  };
  // In the second row "Part one " ends at 90, the formula at 100 and the blank at 110. So 110 to
  // 160 are the five letters of "begin", and 95 to 130 are the formula, the blank and "be".
  const Case cases[] = {
      {"a word behind a formula", {110, 30}, {160, 30}, "begin"},
      {"a formula as a whole", {93, 30}, {96, 30}, "\\(a\\)"},
      {"from a formula on", {95, 30}, {130, 30}, "\\(a\\) be"},
      {"up to a formula", {51, 30}, {95, 30}, "one \\(a\\)"},
      {"from one block to the next",
       {110, 30},
       {130, 70},
       "begins here.\n> a quote\nPart two \\(b\\) en"},
      {"from a line above", {20, 10}, {95, 30}, "ove\nPart one \\(a\\)"},
      {"from the line between", {20, 50}, {50, 70}, "a quote\nPart "},
      {"beside a formula of its own", {110, 70}, {100, 110}, "ends here.\n\n"},
      {"over it", {110, 70}, {200, 110}, "ends here.\n\n$$c$$"},
      {"behind it", {200, 110}, {390, 110}, "$$c$$"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(drag(c.from, c.to), c.copied);
    EXPECT_EQ(drag(c.to, c.from), c.copied) << "the other way";
  }
  EXPECT_EQ(drag({95, 30}, {95, 30}), "-") << "a click";
}

// The formula is drawn in the row from 40 to 60, so a drag that ends at y 70 is below it. It
// counts as behind the formula even at x 5, and the whole source is copied.
TEST_F(SeenTextTest, RowsThatAFormulaLeavesFreeLieBehindIt) {
  desk.print("one\n\\[\na\n\\]\n$ ");  // in the second of its three rows
  EXPECT_EQ(drag({10, 10}, {5, 70}), "ne\n\\[\na\n\\]");
}

TEST_F(SeenTextTest, MarksLinesAsWideAsTheTerminalDoes) {
  desk.print("one \\(a\\) two\n\\(b\\) three\nfour\n$ ");
  drag({40, 10}, {20, 50});
  EXPECT_EQ(marked(), "40,0 360x20\n0,20 400x20\n0,40 20x20\n");
  // The "t" of "two" is the terminal's column 10, which would be at 100. It is drawn and marked at
  // 60.
  drag({60, 10}, {70, 10});
  EXPECT_EQ(marked(), "60,0 10x20\n");
  // Set by hand, because this selection ends in the prompt's row, below the blocks. The third line
  // is then marked to its full width instead of up to a character.
  desk.view.selection = ScreenSelection{.anchor = {0, 4}, .head = ScreenCellPlace{3, 1}};
  EXPECT_EQ(marked(), "40,0 360x20\n0,20 400x20\n0,40 400x20\n") << "it goes on below";
  desk.print("\x1b[H\x1b[2J\\(a\\) one\n\n$$c$$\n\ntwo \\(b\\)\n$ ");
  drag({20, 10}, {10, 90});
  EXPECT_EQ(marked(), "20,0 380x20\n0,20 400x20\n0,40 400x20\n0,60 400x20\n0,80 10x20\n")
      << "blank rows beside a formula";
}

TEST_F(SeenTextTest, FindsTheCharacterThatIsPointedAt) {
  desk.print("\\(a\\) 漢b\n$ ");  // 0, 10 to 20 a blank, 20 to 40, 40 to 50
  EXPECT_EQ(at({15, 10}).character, (ScreenCellPlace{0, 5}));
  // The wide character has the cells 6 and 7. Its right half still gives 6, the cell in which it
  // begins.
  EXPECT_EQ(at({38, 10}).character, (ScreenCellPlace{0, 6}));
  EXPECT_EQ(at({42, 10}).character, (ScreenCellPlace{0, 8}));
  EXPECT_EQ(at({5, 10}).character, std::nullopt) << "a formula has none";
  EXPECT_EQ(at({90, 10}).character, std::nullopt);
  EXPECT_EQ(at({42, 10}).cell, (ScreenCellPlace{0, 8})) << "what programs are told";
  EXPECT_EQ(at({5, 10}).cell, (ScreenCellPlace{0, 0}));
  EXPECT_EQ(at({60, 10}).cell, (ScreenCellPlace{0, 9}))
      << "behind the text, where it's seen to end";
}

TEST_F(SeenTextTest, CopiesAllOfAFormulaThatIsPartlyInView) {
  const std::string formula = "\\[\n\\frac{a}{b}\n\\]";
  // Counted from 0, "one" is in row 8, the formula in 10 to 12 and "two" in 14. The cursor ends in
  // row 21, so the ten rows in view begin at 12, with the formula's last one.
  desk.print(std::string(8, '\n') + "one\n\n" + formula + "\n\ntwo\n" + std::string(6, '\n'));
  EXPECT_EQ(drag({200, 5}, {20, 50}), formula + "\n\ntw");
  // Now rows 1 to 10 are in view, and of the formula just its first.
  desk.scroll(11);
  EXPECT_EQ(drag({10, 150}, {200, 195}), "ne\n\n" + formula);
  // Rows 4 to 13: the blank row behind the formula is the last in view, and "two" is below it.
  desk.scroll(-3);
  EXPECT_EQ(drag({200, 150}, {200, 195}), formula + "\n") << "and nothing that is below the view";
}

}  // namespace
}  // namespace corvel
