/*
 * Feeds escape sequences to a headless terminal of 80 columns and 24 rows and checks which bytes a
 * click or a turn of the wheel would send to the program. A test gets a terminal of its own, but
 * modes set in one step stay on for the next, so the order of the steps counts. WheelTest also
 * shares one remainder between the calls of a test.
 */
#include "corvel/screen/mouse_report.h"

#include <gtest/gtest.h>

#include "corvel/screen/wheel.h"

namespace corvel {
namespace {

using vantor::Modifiers;
using vantor::MouseButton;

class MouseTest : public testing::Test {
 protected:
  void feed(std::string_view output) { terminal->lock()->feed_bytes(output, {}); }
  std::optional<MouseReportContext> context(ScreenCellPlace cell = {}) {
    return mouse_report_context(*terminal->lock(), cell, {});
  }
  std::unique_ptr<headless::Terminal> terminal = headless::Terminal::create(80, 24).value();
};

TEST_F(MouseTest, ReportsClicksAsTheProgramWantsThem) {
  struct Case {
    const char* modes;
    MouseButton button;
    ScreenCellPlace cell;
    Modifiers modifiers;
    const char* bytes;
  };
  // Places are row then column from 0, reports are column then row from 1: {4, 299} becomes 300;5.
  // Control adds 16 and Alt 8, so Alt with the right button, 2, gives 10. Without 1006 a number is
  // sent as the character 32 above it, so column 222 is 222 + 1 + 32 = 255, the last that fits a
  // byte. With 1005 it is written in UTF-8, and column 5000 stops at 2047, DF BF.
  const Case cases[] = {
      {"\x1b[?1000;1006h",
       MouseButton::Left,
       {0, 0},
       {.control = true},
       "\x1b[<16;1;1M\x1b[<16;1;1m"},
      {"\x1b[?1002;1006h",
       MouseButton::Right,
       {4, 299},
       {.alt = true},
       "\x1b[<10;300;5M\x1b[<10;300;5m"},
      {"\x1b[?1000h", MouseButton::Right, {0, 0}, {}, "\x1b[M\"!!\x1b[M#!!"},
      {"\x1b[?1000h", MouseButton::Left, {221, 222}, {}, "\x1b[M \xFF\xFE\x1b[M#\xFF\xFE"},
      {"\x1b[?1003;1005h",
       MouseButton::Middle,
       {94, 95},
       {},
       "\x1b[M!\xC2\x80\x7F\x1b[M#\xC2\x80\x7F"},
      {"\x1b[?1003;1005h", MouseButton::Left, {0, 5000}, {}, "\x1b[M \xDF\xBF!\x1b[M#\xDF\xBF!"},
  };
  for (const Case& c : cases) {
    // A full reset, so that the modes of the last case don't linger. The string is in two parts
    // because the c would else be read as a digit of the hex number.
    feed(
        "\x1b"
        "c");
    feed(c.modes);
    auto how = mouse_report_context(*terminal->lock(), {}, c.modifiers);
    ASSERT_TRUE(how) << c.modes;
    EXPECT_EQ(encode_mouse_click(*how, c.button, c.cell), c.bytes);
  }
  EXPECT_EQ(encode_mouse_click(*context(), MouseButton::NavigateBack, {}), std::nullopt);
}

TEST_F(MouseTest, ReportsNothingThatTheProgramWouldNotUnderstand) {
  EXPECT_FALSE(context());
  feed("\x1b[?1000h");
  EXPECT_TRUE(context({23, 79}));
  EXPECT_FALSE(context({24, 0}));
  EXPECT_FALSE(context({0, 80}));

  std::optional<MouseReportContext> at_press = context();
  feed("\x1b[?1006h");
  EXPECT_NE(context(), at_press);

  terminal->lock()->mute_mouse();
  EXPECT_FALSE(context());
  feed("\x1b[?1000h");
  EXPECT_TRUE(context());
  // More lines than the 24 rows hold, so that there is history to scroll to.
  feed(std::string(100, '\n'));
  terminal->lock()->term().scroll_display(1);
  EXPECT_FALSE(context()) << "the view shows the history";
}

class WheelTest : public MouseTest {
 protected:
  WheelMode mode(ScreenCellPlace cell = {}) { return wheel_mode(*terminal->lock(), cell); }
  /// What the program gets when the wheel turns by so many lines.
  std::string input(float lines) {
    return wheel_input(mode(), wheel.take_lines(mode(), lines), {4, 2}, {}).value();
  }
  WheelRemainder wheel;
};

TEST_F(WheelTest, ScrollsTheHistoryUnlessAProgramWantsTheWheel) {
  EXPECT_EQ(mode().use, WheelMode::Use::ScrollHistory);
  EXPECT_EQ(input(3), "");
  feed("\x1b[?1049h");
  EXPECT_EQ(input(-3), "\x1b[B\x1b[B\x1b[B");
  feed("\x1b[?1h");
  EXPECT_EQ(input(2), "\x1bOA\x1bOA");
  feed("\x1b[?1007l");
  EXPECT_EQ(mode().use, WheelMode::Use::Nothing);
  EXPECT_EQ(input(2), "");
  feed("\x1b[?1000;1006h");
  EXPECT_EQ(input(1), "\x1b[<64;3;5M");
  EXPECT_EQ(input(-1), "\x1b[<65;3;5M");
  terminal->lock()->mute_mouse();
  EXPECT_EQ(mode().use, WheelMode::Use::Nothing) << "whoever asked for the mouse is gone";
}

TEST_F(WheelTest, TellsProgramsOnlyOfTheirOwnCells) {
  for (const char* modes : {"\x1b[?1000h", "\x1b[?1000l\x1b[?1049h"}) {
    feed(modes);
    EXPECT_NE(mode({23, 79}).use, WheelMode::Use::Nothing) << modes;
    EXPECT_EQ(mode({24, 0}).use, WheelMode::Use::Nothing) << modes;
    EXPECT_EQ(mode({0, 80}).use, WheelMode::Use::Nothing) << modes;
  }
  feed("\x1b[?1049l");
  EXPECT_EQ(mode({24, 80}).use, WheelMode::Use::ScrollHistory);
}

TEST_F(WheelTest, AddsUpSmallMovements) {
  CellMetrics metrics{.cell_width = 10, .row_pitch = 20, .cols = 80, .rows = 24};
  using Unit = vantor::ScrollDelta::Unit;
  EXPECT_EQ(wheel_lines({Unit::Pixels, {0, 10}}, metrics, {0, 0}), 0.5f);
  EXPECT_EQ(wheel_lines({Unit::Pixels, {0, 10}}, metrics, {24, 0}), std::nullopt);
  EXPECT_EQ(wheel_lines({Unit::Lines, {5, 0}}, metrics, {0, 0}), std::nullopt);

  WheelMode scrolls, arrows{.use = WheelMode::Use::ArrowKeys};
  EXPECT_EQ(wheel.take_lines(scrolls, 0.5f), 0);
  EXPECT_EQ(wheel.take_lines(scrolls, 0.5f), 1);
  // 1.75 lines down give -1 and leave -0.75. Had that stayed, the next -0.5 would make -1.25 and
  // yield -1, so the 0 there shows that a change of use drops the rest.
  EXPECT_EQ(wheel.take_lines(scrolls, -1.75f), -1);
  EXPECT_EQ(wheel.take_lines(arrows, -0.5f), 0) << "what is left was meant for another program";
  EXPECT_EQ(wheel.take_lines(arrows, 1e30f), std::numeric_limits<int>::max());
}

TEST_F(WheelTest, NeverFloodsAProgram) {
  feed("\x1b[?1049h");
  // An arrow key takes 3 bytes here, so this makes 30,000,000, which still pass, while 36,000,000
  // are refused.
  EXPECT_EQ(wheel_input(mode(), 10'000'000, {}, {})->size(), 30'000'000u);
  EXPECT_EQ(wheel_input(mode(), 12'000'000, {}, {}).error().text,
            "Событие прокрутки превышает допустимый размер ввода терминала");
  // The smallest int has no positive counterpart, so a plain change of sign would overflow.
  EXPECT_FALSE(wheel_input(mode(), std::numeric_limits<int>::min(), {}, {}));
}

}  // namespace
}  // namespace corvel
