/*
 * Checks selections first as plain arithmetic on anchors, without a terminal, and then inside one.
 * There a selection is set, escape sequences or a resize move or erase the text below it, and the
 * lines of its anchors are read back. No selection afterwards means that its text is gone or can't
 * be followed.
 */
#include "brindle_terminal/selection.h"

#include <gmock/gmock.h>

#include "brindle_terminal/testing/test_terminal.h"

namespace brindle_terminal {

// GoogleTest finds this by argument-dependent lookup for its failure messages, so it has to be in
// the namespace of the type and not in the unnamed one.
void PrintTo(const SelectionRange& range, std::ostream* out) {
  PrintTo(range.start, out);
  *out << " to ";
  PrintTo(range.end, out);
}

namespace {

constexpr auto left = Side::Left;
constexpr auto right = Side::Right;

TEST(Selection, CoversTheCellsBetweenItsAnchors) {
  struct Case {
    SelectionType type;
    SelectionAnchor start, end;
    // None for an empty selection. Points are {line, column}, and the expected ends assume the 10
    // columns passed below.
    std::optional<SelectionRange> cells;
  };
  constexpr auto simple = SelectionType::Simple;
  constexpr auto block = SelectionType::Block;
  const Case cases[] = {
      {simple, {{0, 5}, left}, {{0, 5}, left}, {}},
      {simple, {{0, 5}, left}, {{0, 5}, right}, {{{0, 5}, {0, 5}}}},
      {simple, {{0, 5}, right}, {{0, 6}, left}, {}},
      {simple, {{0, 5}, right}, {{0, 7}, left}, {{{0, 6}, {0, 6}}}},
      {simple, {{1, 0}, left}, {{0, 9}, right}, {{{1, 0}, {0, 9}}}},
      {simple, {{2, 0}, left}, {{0, 3}, left}, {{{0, 3}, {1, 9}}}},
      {block, {{0, 5}, right}, {{3, 6}, left}, {}},
      {block, {{0, 5}, left}, {{3, 5}, left}, {}},
      {block, {{0, 7}, right}, {{3, 2}, left}, {{{0, 2}, {3, 7}, true}}},
      {block, {{3, 2}, right}, {{0, 7}, left}, {{{0, 3}, {3, 6}, true}}},
  };
  for (const Case& c : cases) {
    Selection selection{c.type, c.start, c.end};
    // Both functions have to agree on what is empty, so each case checks them together.
    EXPECT_EQ(selection.is_empty(), !c.cells);
    EXPECT_EQ(selected_cells(selection, 10), c.cells);
  }
}

TEST(Selection, TakesWholeCellsWhenOrdered) {
  // Both sides are left at the default, Left, so the whole cells expected below come from
  // order_points(). The same anchors run backwards as text and forwards as a block, which makes it
  // set opposite sides.
  Selection selection{SelectionType::Simple, {{3, 4}}, {{1, 6}}};
  selection.order_points();
  EXPECT_EQ(selected_cells(selection, 10), (SelectionRange{{1, 6}, {3, 4}}));
  selection.type = SelectionType::Block;
  selection.order_points();
  EXPECT_EQ(selected_cells(selection, 10), (SelectionRange{{1, 4}, {3, 6}, true}));
}

TEST(Selection, FollowsItsTextOrGoes) {
  struct Case {
    const char* name;
    std::string_view input;
    std::optional<std::pair<int, int>> lines;
  };
  // The selection covers the lines 2 and 3 of 6.
  const Case cases[] = {
      {"the screen scrolls", "\x1b[6;1H\n", {{1, 2}}},
      {"into the history", "\x1b[3S", {{-1, 0}}},
      {"out of the history", "\x1b[6S\x1b[6S\x1b[6S", {}},
      {"a region scrolls", "\x1b[2;5r\x1b[S", {{1, 2}}},
      {"out of a region", "\x1b[2;5r\x1b[4S", {}},
      {"partly out of a region", "\x1b[3;5r\x1b[S", {{2, 2}}},
      {"down", "\x1b[T", {{3, 4}}},
      {"lines are inserted below", "\x1b[5;1H\x1b[L", {{2, 3}}},
      {"its line is erased", "\x1b[3;1H\x1b[K", {}},
      {"another line is erased", "\x1b[2;1H\x1b[K", {{2, 3}}},
      {"everything above is erased", "\x1b[2;1H\x1b[1J", {{2, 3}}},
      {"everything below is erased", "\x1b[2;1H\x1b[J", {}},
      {"the screens are swapped", "\x1b[?1049h", {}},
  };
  for (const Case& c : cases) {
    // The history is shorter than the 18 lines that the third case scrolls by, so the selected
    // lines drop out of it.
    TestTerminal terminal(6, 6, 10);
    terminal.term.set_selection(Selection{SelectionType::Simple, {{2, 1}, left}, {{3, 4}, right}});
    terminal.feed(c.input);
    std::optional<std::pair<int, int>> lines;
    if (auto selection = terminal.term.selection())
      lines = {selection->start.point.line, selection->end.point.line};
    EXPECT_EQ(lines, c.lines) << c.name;
  }
}

TEST(Selection, StaysOnTheHistoryWhenLinesAreInsertedAtTheTop) {
  TestTerminal terminal(6, 3, 10);
  terminal.feed("a\r\nb\r\nc\r\nd\r\ne");
  const Selection history{SelectionType::Simple, {{-2, 0}, left}, {{-1, 0}, right}};
  terminal.term.set_selection(history);
  // The cursor goes home first, so that inserting a line and the reverse index both push the
  // screen down from its top line. The history must not move with it.
  EXPECT_EQ(terminal.feed("\x1b[H\x1b[L\x1bM\x1b[T").term.selection(), history);
  // Only the end is on the screen, so it alone moves down and the selection grows by the new blank
  // line.
  terminal.term.set_selection(Selection{SelectionType::Simple, {{-1, 0}, left}, {{0, 0}, right}});
  terminal.feed("\x1b[T");
  EXPECT_EQ(terminal.term.selection()->start.point.line, -1);
  EXPECT_EQ(terminal.term.selection()->end.point.line, 1);
}

TEST(Selection, SurvivesAnotherNumberOfLinesOnly) {
  TestTerminal terminal(6, 4, 10);
  terminal.feed("a\r\nb\r\nc\r\nd\r\ne");
  // This is c, as a is in the history. A fifth line brings a back and moves c to 2; shrinking to
  // two lines moves everything up by 3, to -1.
  terminal.term.set_selection(Selection{SelectionType::Simple, {{1, 0}, left}, {{1, 0}, right}});
  terminal.term.resize(6, 5);
  EXPECT_EQ(terminal.term.selection()->start.point.line, 2);
  terminal.term.resize(6, 2);
  EXPECT_EQ(terminal.term.selection()->start.point.line, -1);
  // Another width can join or split lines, so the selection is dropped.
  terminal.term.resize(7, 2);
  EXPECT_EQ(terminal.term.selection(), std::nullopt);
}

}  // namespace
}  // namespace brindle_terminal
