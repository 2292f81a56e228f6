// Real formulas with real fonts, where the other tests have made-up sizes.
#include "corvel/formulas/typesetting.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <optional>
#include <string>

#include "corvel/formulas/testing/formula_desk.h"
#include "math/typesetter.h"

namespace corvel {
namespace {

constexpr int margin = math::FormulaPicture::margin;

// Within a line a formula must fit its row or is refused; displayed, the same source is always
// drawn. The last case is too high even at the smallest size.
TEST(Typesetting, DrawsFormulasSmallerUntilTheyFit) {
  struct Case {
    const char* source;
    bool fits;
  };
  const Case cases[] = {
      {"x", true},
      {"\\sqrt{\\frac{a}{b}}", true},
      {"\\text{softmax}\\left(\\frac{QK^T}{\\sqrt{d_k}}\\right)V", true},
      {"\\gamma = \\frac{1}{\\sqrt{1 - \\frac{v^2}{c^2}}}", false},
  };
  constexpr int row = 22;
  math::Typesetter typesetter;
  for (const Case& c : cases) {
    FormulaKey key{.source = c.source, .font_px = 14, .row_height = row};
    const std::optional<FormulaImage> image = typeset(typesetter, key);
    EXPECT_EQ(image.has_value(), c.fits) << c.source;
    // The picture's height includes a margin above and below, which may reach beyond the row.
    if (image) EXPECT_LE(image->height, row + 2u * margin) << c.source;
    key.is_display = true;
    EXPECT_TRUE(typeset(typesetter, key)) << c.source;
  }
}

// Replaces the desk's made-up pictures with typeset ones, so that places follow from real heights.
// The desk calls the typesetter through `draw` whenever it prints.
class TypesetTextTest : public testing::Test {
 protected:
  TypesetTextTest() {
    desk.draw = [this](const FormulaKey& key) { return typeset(typesetter, key); };
  }
  /// The rows of pixels between the formulas, which stand below each other; the fewest of all.
  int least_gap() const {
    // Stays at the largest int when there are fewer than two formulas. Margins are added back
    // because they are empty: with margins of 2, a picture at 0 that is 24 high and the next at 22
    // leave 22 - 24 + 4 = 2 rows.
    int least = std::numeric_limits<int>::max();
    const FlowItem* upper = nullptr;
    for (const FlowItem& item : desk.frame.panel->block->items) {
      if (!item.formula) continue;
      if (upper) least = std::min(least, item.y - upper->y - upper->height + 2 * margin);
      upper = &item;
    }
    return least;
  }

  math::Typesetter typesetter;
  FormulaDesk desk{80, 24};
};

TEST_F(TypesetTextTest, KeepsFormulasBelowEachOtherApart) {
  for (const char* text : {
           "1: \\(s_1 = \\frac{1}{2}\\)\n2: \\(s_2 = \\frac{2}{2}\\)\n3: \\(s_3 = "
           "\\frac{3}{2}\\)\n",
           "- \\(\\frac{1}{2}\\)\n- \\(\\frac{1}{\\sqrt{2}}\\)\n- \\(\\frac{\\sqrt{3}}{2}\\)\n",
           "of\n$$\\frac{x^2}{y_1}$$\n$$\\frac{x^2}{y_1}$$\n$$\\frac{x^2}{y_1}$$\nand\n",
       }) {
    // Clears the screen and returns to its first cell, so that each text is laid out alone.
    desk.print(std::string("\x1b[2J\x1b[H") + text);
    EXPECT_EQ(desk.formulas(), 3u) << text;
    EXPECT_GE(least_gap(), 2) << text << desk.seen();
  }
}

TEST_F(TypesetTextTest, GivesAFormulaOfItsOwnAllItsRoom) {
  // 45 pixels, in two rows of 20.
  desk.print("It is\n$$x = \\frac{1}{\\sqrt{1 - \\frac{1}{x}}}$$\n\nfor all.\n");
  // The item after "It is".
  const FlowItem& formula = desk.frame.panel->block->items[1];
  ASSERT_TRUE(formula.formula) << desk.seen();
  // Its 45 pixels don't fit, so draw_lower() looks for a picture of at most 44 / 20 * 20 = 40.
  // More than 30 shows that it uses both rows, its own and the blank one, rather than being
  // squeezed further.
  EXPECT_GT(formula.height, 30) << desk.seen();
  EXPECT_LE(formula.height, 40 + 2 * margin) << desk.seen();
}

}  // namespace
}  // namespace corvel
