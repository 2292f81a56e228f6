/*
 * Checks the grid arithmetic with made-up letters and window sizes, so no real window is needed.
 * letter and fit build the input, with insets of 12 above and 36 below; the tests then compare
 * counts, origins and the way from a cell to a point and back.
 */
#include "corvel/screen/cell_metrics.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace corvel {

// GoogleTest finds it through the namespace of its argument, so it has to stay outside of the
// unnamed one.
static void PrintTo(const ScreenCellPlace& cell, std::ostream* out) {
  *out << cell.row << ":" << cell.column;
}

namespace {

constexpr float infinite = std::numeric_limits<float>::infinity();

/// An "M" that is half as wide as the font is high.
vantor::LineLayout letter(float font_size, float height) {
  // Ascent and descent add up to `height`, and the single glyph lets fit_cells take the font's id.
  return {.font_size = font_size,
          .width = font_size / 2,
          .ascent = height * 0.8f,
          .descent = height * 0.2f,
          .runs = {{vantor::FontId{7}, {vantor::ShapedGlyph()}}}};
}

CellMetrics fit(vantor::Size window, float scale = 1, float font_size = 14, float height = 14) {
  return fit_cells({.viewport = window, .scale = scale}, font_size, 12, 36, {},
                   letter(font_size, height));
}

TEST(CellMetrics, FitAsManyCellsAsThereIsRoomFor) {
  struct Case {
    const char* name;
    vantor::Size window;
    float scale, font_size, letter_height;
    int columns, rows;
    double row_pitch;
  };
  // The sides take 2 * 18 pixels, and the space above and below 18 + 42. A window of 43 by 80 is
  // therefore left with 7 by 20, just one cell. The last case has cells of 1 by 14 pixels, and its
  // counts stop at 65535.
  const Case cases[] = {
      {"the window that opens first", {940, 600}, 1, 14, 14, 129, 27, 20},
      {"between two pixels", {940, 600}, 1.25f, 15, 15, 125, 25, 26.25},
      {"a font that is higher than a row begins on whole pixels",
       {940, 600},
       1.5f,
       14,
       21.3f,
       123,
       25,
       32},
      {"room for a single cell", {43, 80}, 1, 14, 14, 1, 1, 20},
      {"a pixel too narrow", {42, 80}, 1, 14, 14, 0, 0, 20},
      {"a pixel too low", {43, 79}, 1, 14, 14, 0, 0, 20},
      {"no window", {0, 0}, 1, 14, 14, 0, 0, 20},
      {"no number", {NAN, infinite}, 1, 14, 14, 0, 0, 20},
      {"a scale of nothing counts as 1", {940, 600}, 0, 14, 14, 129, 27, 20},
      {"a font larger than the window", {940, 600}, 1, 2000, 2000, 0, 0, 2840},
      {"more cells than a terminal can count", {4e9f, 4e9f}, 1, 0.001f, 0.001f, 65535, 65535, 14},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    CellMetrics metrics = fit(c.window, c.scale, c.font_size, c.letter_height);
    EXPECT_EQ(metrics.cols, c.columns);
    EXPECT_EQ(metrics.rows, c.rows);
    EXPECT_NEAR(metrics.row_pitch, c.row_pitch, 1e-3);
  }
  // None of these is a usable size, so the result has to equal that for 14.
  for (float size : {0.0f, -3.0f, infinite, NAN})
    EXPECT_EQ(fit_cells({{940, 600}}, size, 12, 36, {}, letter(14, 14)), fit({940, 600}));
}

TEST(CellMetrics, PutTheGridIntoTheMiddleOfItsRoom) {
  CellMetrics metrics = fit({941, 607});
  // 129 columns leave 2 pixels over, so the grid moves by 1.
  EXPECT_EQ(metrics.origin_x, 18u + (941 - 36 - 129 * 7) / 2);
  // 7 are left over: 3 go above, 4 below.
  EXPECT_EQ(metrics.origin_y, 18u + (607 - 60 - 27 * 20) / 2);
  WindowSpace space{.viewport = {941, 607}, .has_rim = true};
  CellMetrics below_rim = fit_cells(space, 14, 12, 36, {}, letter(14, 14));
  EXPECT_EQ(below_rim.origin_y, metrics.origin_y + 2);
}

TEST(CellMetrics, FindEveryCellAgain) {
  // At 1.25 a row of 21 takes 26.25 pixels, so the rows differ in height here.
  for (float scale : {1.0f, 1.25f, 1.5f, 1.75f, 3.0f}) {
    CellMetrics metrics = fit({500, 300}, scale, 15, 15);
    for (int row = 0; row < metrics.rows; ++row) {
      for (int column = 0; column < metrics.cols; ++column) {
        vantor::Bounds cell = cell_bounds(metrics, {row, column});
        EXPECT_EQ(pixel_to_cell(metrics, cell.origin), (ScreenCellPlace{row, column}));
        EXPECT_EQ(pixel_to_cell(metrics, cell.center()), (ScreenCellPlace{row, column}));
      }
    }
    // The right and lower edges of the last cell already lie outside.
    vantor::Bounds last = cell_bounds(metrics, {metrics.rows - 1, metrics.cols - 1});
    EXPECT_EQ(pixel_to_cell(metrics, {last.right(), last.top()}), std::nullopt);
    EXPECT_EQ(pixel_to_cell(metrics, {last.left(), last.bottom()}), std::nullopt);
    EXPECT_EQ(pixel_to_cell(metrics, {NAN, 100}), std::nullopt);
    EXPECT_EQ(cell_bounds(metrics, {metrics.rows, 0}), vantor::Bounds());
    EXPECT_EQ(cell_bounds(metrics, {0, metrics.cols}), vantor::Bounds());
  }
  EXPECT_EQ(pixel_to_cell(fit({0, 0}), {0, 0}), std::nullopt);
}

}  // namespace
}  // namespace corvel
