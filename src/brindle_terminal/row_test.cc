/*
 * Runs random edits on a Row and on a plain vector of cells side by side and compares the two. The
 * other tests feed a terminal text with combining marks and hyperlinks, which cells refer to
 * through an index, `extra`. They check that these stay right when cells are overwritten again and
 * again, and when a wider screen joins wrapped rows.
 */
#include "brindle_terminal/row.h"

#include <gmock/gmock.h>

#include <random>

#include "brindle_terminal/testing/test_terminal.h"

namespace brindle_terminal {
namespace {

// A row must behave as if all of its cells were there all the time.
TEST(Row, IsTheSameAsAListOfCells) {
  constexpr int columns = 12;
  const Color colors[] = {NamedColor::Background, NamedColor::Red, Color::indexed(7)};
  std::minstd_rand random(1);
  auto below = [&](int limit) { return static_cast<int>(random() % limit); };

  Row row(columns);
  std::vector<Cell> model(columns);
  for (int step = 0; step < 100'000; ++step) {
    // `last` is exclusive and at least first + 1, so no range is empty or leaves the row: for
    // first = 11, below(1) is 0 and last is 12.
    int first = below(columns);
    int last = first + 1 + below(columns - first);
    Color color = colors[below(3)];
    auto from = model.begin() + first;
    switch (below(7)) {
      case 0:
        row.reset(color);
        std::ranges::fill(model, blank(color));
        break;
      case 1:
        row.erase(first, last, color);
        std::fill(from, model.begin() + last, blank(color));
        break;
      case 2:
        row.insert_blanks(first, last - first, color);
        // The insertion makes the model longer than the row; the resize cuts off what was pushed
        // past the right edge.
        model.insert(from, last - first, blank(color));
        model.resize(columns);
        break;
      case 3:
        row.remove(first, last - first, color);
        model.erase(from, model.begin() + last);
        model.resize(columns, blank(color));
        break;
      case 4: {
        int width = 1 + below(2 * columns);
        row.set_columns(width);
        row.set_columns(columns);
        // Cells cut off by the narrower width come back as default cells, not as blanks in
        // `color`.
        if (width < columns) std::fill(model.begin() + width, model.end(), Cell{});
        break;
      }
      case 5: row.at(first).character = model[first].character = U'a' + below(26); break;
      default:
        std::fill(from, model.begin() + last, Cell{.character = U'x', .background = color});
        std::copy(from, model.begin() + last, row.overwrite(first, last));
    }
    if (below(4) != 0) continue;  // asking for the cells stores them
    int occupied = columns;
    while (occupied > 0 && model[occupied - 1] == Cell{}) --occupied;
    ASSERT_EQ(row.occupied(), occupied) << step;
    if (below(4) == 0) ASSERT_THAT(row.cells(), testing::ElementsAreArray(model)) << step;
  }
}

TEST(Row, ForgetsWhatOverwrittenCellsHad) {
  TestTerminal terminal;
  for (int i = 0; i < 1000; ++i)
    terminal.feed(
        "\ra\u0301\x1b]8;;u:1\x07"
        "b\x1b]8;;\x07"
        "c\u0302\u0303");
  const Row& row = terminal.term.grid().row(0);
  EXPECT_EQ(text_of(row), "a\u0301bc\u0302\u0303");
  EXPECT_EQ(row.extra(row.cells()[1]).hyperlink->uri, "u:1");
  // Each of the 1000 rounds gives extras to three cells, so the bound fails if indexes grow with
  // the rounds.
  EXPECT_LT(row.cells()[2].extra, 200);
}

TEST(Row, TakesExtrasAlongWhenItWasFull) {
  // Fills the first row's store with what overwritten cells left behind.
  TestTerminal terminal(6, 3);
  for (int i = 0; i < 70; ++i) terminal.feed("\ra\u0301");
  // Six columns hold a to f, so g to i wrap to the second row. At 12 columns the rows join, and
  // the first one has to take in the extras of the second.
  terminal.feed("\ra\u0301b\u0302c\u0303d\u0304e\u0305f\u0306g\u0307h\u0308i\u0309");
  terminal.term.resize(12, 3);
  EXPECT_EQ(terminal.screen(), "a\u0301b\u0302c\u0303d\u0304e\u0305f\u0306g\u0307h\u0308i\u0309");
}

}  // namespace
}  // namespace brindle_terminal
