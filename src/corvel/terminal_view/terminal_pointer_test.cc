// Somebody with a pointer over a terminal, without a window.
#include "corvel/terminal_view/terminal_pointer.h"

#include <gtest/gtest.h>

#include "corvel/terminal_view/testing/desk.h"

namespace corvel {
namespace {

using vantor::Modifiers;
using vantor::MouseButton;
using vantor::Point;

// The base is built first, so shown exists before pointer takes its reference to it; metrics
// stands before pointer for the same reason.
struct TerminalPointerTest : ::testing::Test, ShownWithoutWindow {
  TerminalPointerTest() : ShownWithoutWindow("hello https://example.org/a") {}

  void press(Point at, Modifiers held = {}) {
    pointer.press({.button = MouseButton::Left, .position = at, .modifiers = held});
  }
  bool drag(Point to, std::optional<MouseButton> button = MouseButton::Left) {
    return pointer.drag({.position = to, .pressed_button = button});
  }
  PointerEffect release(Point at, Modifiers held = {}) {
    return pointer.release({.button = MouseButton::Left, .position = at, .modifiers = held});
  }
  PointerEffect turn(float lines) {
    return pointer.turn_wheel(
        {.position = {5, 5},
         .delta = {.unit = vantor::ScrollDelta::Unit::Lines, .amount = {0, lines}}});
  }

  // With cells 10 wide, x = 50 is the edge behind the five letters of "hello", and x = 75 lies in
  // column 7, inside the link that begins in column 6.
  const CellMetrics metrics{
      .cell_width = 10, .row_pitch = 20, .cols = Pane::columns, .rows = Pane::rows};
  TerminalPointer pointer{shown, metrics, {}};
};

TEST_F(TerminalPointerTest, ADragMarksAndCopiesAndTheMarkStaysUntilItIsDiscarded) {
  press({0, 5});
  EXPECT_EQ(pointer.button(), MouseButton::Left);
  EXPECT_TRUE(drag({50, 5}));
  EXPECT_EQ(std::get<CopyText>(release({50, 5})).text, "hello");
  EXPECT_FALSE(pointer.button());
  EXPECT_EQ(pointer.selected_text(), "hello");
  EXPECT_TRUE(pointer.discard_selection());
  EXPECT_FALSE(pointer.selected_text());
  EXPECT_FALSE(pointer.discard_selection());
}

TEST_F(TerminalPointerTest, AButtonThatWasLetGoElsewhereMarksNothing) {
  press({0, 5});
  drag({50, 5});
  // No button is reported, so drag discards the selection; true says that the one made up to x =
  // 50 was still there.
  EXPECT_TRUE(drag({60, 5}, std::nullopt));
  EXPECT_FALSE(pointer.button());
  EXPECT_FALSE(pointer.selected_text());
}

TEST_F(TerminalPointerTest, AnItemIsMarkedAndOpensUnlessItIsDraggedOrAnotherPaneCame) {
  constexpr Modifiers control{.control = true};
  const Point link{75, 5};
  EXPECT_TRUE(pointer.hover(link));
  EXPECT_FALSE(pointer.hover(link));
  press(link, control);
  EXPECT_TRUE(std::holds_alternative<OpenItem>(release(link, control)));

  press(link, control);
  drag({200, 5});
  // The gesture has moved, so hover passes no character although the pointer is on the link, and
  // the change from marked to unmarked returns true.
  EXPECT_TRUE(pointer.hover(link)) << "not marked any more";
  EXPECT_FALSE(std::holds_alternative<OpenItem>(release(link, control)));

  press(link, control);
  // The other pane has the same text at the same place, so finding the link there again must not
  // be enough to open it.
  Pane other(worker, "p2", "hello https://example.org/a");
  show(other);
  EXPECT_TRUE(std::holds_alternative<std::monostate>(release(link, control)));
}

TEST_F(TerminalPointerTest, TheWheelScrollsTheHistoryOrTellsTheProgram) {
  // 54 lines on 27 rows leave a history to scroll through.
  for (int i = 0; i < 2 * Pane::rows; ++i) print("\r\nline");
  EXPECT_TRUE(std::holds_alternative<std::monostate>(turn(0.5f)));
  EXPECT_TRUE(std::holds_alternative<ShowHistory>(turn(0.5f)));
  EXPECT_EQ(shown->terminal().display_offset(), 1u);
  // This half line is forgotten; kept, it would make the next half a whole line and give
  // ShowHistory.
  turn(0.5f);
  pointer.forget_wheel();
  EXPECT_TRUE(std::holds_alternative<std::monostate>(turn(0.5f)));

  // Switches to the alternate screen with alternate scroll, where two lines up become two
  // cursor-up keys for the program.
  print("\x1b[?1049h\x1b[?1007h");
  EXPECT_EQ(std::get<SendReport>(turn(2)).bytes, "\x1b[A\x1b[A");
  EXPECT_TRUE(std::holds_alternative<TellProblem>(turn(1e9f)));
}

TEST_F(TerminalPointerTest, ItMayLeaveAndHoverWhereNoPaneIsShown) {
  press({0, 5});
  drag({50, 5});
  shown.clear();
  pointer.leave();
  EXPECT_FALSE(pointer.button());
  EXPECT_FALSE(pointer.selected_text());
  EXPECT_FALSE(pointer.hover({}));
}

}  // namespace
}  // namespace corvel
