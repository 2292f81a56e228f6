/*
 * Drives one CaretMotion through a sequence of frames. The fixture holds the motion, the clock and
 * the scale, so each call depends on those before it, and a test lets time pass by changing `now`.
 */
#include "corvel/screen/caret.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

using namespace std::chrono_literals;

constexpr Rgb ink{1, 2, 3};

/// Cells of 10 by 20 device pixels.
CellMetrics metrics(float scale = 1) {
  return {.scale = scale, .cell_width = 10, .row_pitch = 20, .cols = 80, .rows = 24};
}

class CaretTest : public testing::Test {
 protected:
  std::optional<Caret> show(int column, int row, bool is_smooth = true) {
    return motion.caret_geometry(
        {.row = row, .column = column, .shape = parvex::CursorShape::Block}, metrics(scale), ink,
        now, is_smooth);
  }
  /// The place of the caret, and whether it is still on its way.
  std::pair<float, bool> at(int column, bool is_smooth = true) {
    // The column has to lie in the grid, 0 to 79, as the result is read without a check.
    std::optional<Caret> caret = show(column, 0, is_smooth);
    return {caret->bounds.left(), caret->is_moving};
  }

  CaretMotion motion;
  vantor::Instant now = vantor::Instant() + 1h;
  float scale = 1;
};

TEST_F(CaretTest, IsABarAtTheLeftOfItsCell) {
  EXPECT_EQ(show(3, 2)->bounds, (vantor::Bounds{{30, 40}, {2, 20}}));
  EXPECT_EQ(show(3, 2)->color, ink);
  scale = 1.5f;
  EXPECT_EQ(show(3, 2)->bounds.size.width, 2) << "three pixels";
  // 40 pixels are wanted, but a cell has 10, and 10 / 20 is 0.5.
  scale = 20;
  EXPECT_EQ(show(3, 2)->bounds.size.width, 0.5f) << "not wider than its cell";
  EXPECT_EQ(show(80, 0), std::nullopt);
}

TEST_F(CaretTest, GlidesAndSlowsDown) {
  EXPECT_EQ(at(0), std::pair(0.0f, false)) << "a new one is where it belongs";
  EXPECT_EQ(at(10), std::pair(0.0f, true));
  now += 35ms;
  EXPECT_EQ(at(10), std::pair(75.0f, true)) << "half of the time, three quarters of the way";
  // It turns round where it is.
  EXPECT_EQ(at(0), std::pair(75.0f, true));
  now += 35ms;
  // Half of the new time leaves a quarter of 75, which is 18.75 and rounds to 19.
  EXPECT_EQ(at(0), std::pair(19.0f, true)) << "on whole pixels";
  now += 35ms;
  EXPECT_EQ(at(0), std::pair(0.0f, false));
  now += 1s;
  EXPECT_EQ(at(5), std::pair(0.0f, true)) << "from rest";
}

TEST_F(CaretTest, JumpsWhenTheUserWantsItOrNothingWasThere) {
  at(0);
  EXPECT_EQ(at(10, false), std::pair(100.0f, false));
  EXPECT_EQ(motion.caret_geometry({}, metrics(), ink, now, true), std::nullopt);
  EXPECT_EQ(at(0), std::pair(0.0f, false));
  // Other metrics put the caret straight at column 10: 100 device pixels are 50 logical ones.
  scale = 2;
  EXPECT_EQ(at(10), std::pair(50.0f, false)) << "all cells have moved";
  motion.stop();
  EXPECT_EQ(at(0), std::pair(0.0f, false));
}

}  // namespace
}  // namespace corvel
