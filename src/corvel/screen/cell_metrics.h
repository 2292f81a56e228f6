// The places of a terminal's characters in its window. All of them are worked out in device
// pixels and only then turned into logical ones, so that every cell begins on a whole pixel.
#pragma once
#include <compare>
#include <cstdint>
#include <optional>

#include "corvel/appearance/terminal_font.h"
#include "vantor/values/font.h"
#include "vantor/values/geometry.h"
#include "vantor/values/line_layout.h"

namespace vantor {
class Window;
}

namespace corvel {

/// A cell of the screen, counted from its upper left corner.
struct ScreenCellPlace {
  int row = 0;
  int column = 0;
  friend auto operator<=>(const ScreenCellPlace&, const ScreenCellPlace&) = default;
};

/// A plain value, worked out anew for every frame. Without a cell that fits, `cols` and
/// `rows` are both 0.
struct CellMetrics {
  // What the rows are drawn with.
  std::optional<vantor::FontId> font_id;
  TerminalFace face;
  float font_size = 14;
  float scale = 1;
  /// The width of an "M", in logical pixels.
  float advance = 0;

  // Device pixels.
  uint32_t cell_width = 1;
  /// From one row to the next. May lie between two pixels.
  double row_pitch = 1;
  uint32_t width = 0;  // the window's
  uint32_t height = 0;
  uint32_t base_inset = 0;  // what stays free at its sides, above and below
  uint32_t top_inset = 0;
  uint32_t bottom_inset = 0;
  uint32_t origin_x = 0;  // the upper left corner of the first cell
  uint32_t origin_y = 0;

  uint16_t cols = 0;
  uint16_t rows = 0;

  bool is_empty() const { return rows == 0; }
  /// In device pixels. The last row ends where one more would begin.
  uint32_t row_top(int row) const;
  uint32_t column_left(int column) const {
    return origin_x + static_cast<uint32_t>(column) * cell_width;
  }

  friend bool operator==(const CellMetrics&, const CellMetrics&) = default;
};

/// The cells of the window as it is now. The insets are logical pixels; less than 12 count as 12.
CellMetrics cell_metrics(vantor::Window& window, float font_size, float top_inset,
                         float bottom_inset, TerminalFace face);

/// What the cells have to fit into.
struct WindowSpace {
  vantor::Size viewport;
  float scale = 1;
  /// The window draws its own title bar, and a rim around what lies below it.
  bool has_rim = false;
};
/// `probe` is an "M" in that font and size.
CellMetrics fit_cells(const WindowSpace& space, float font_size, float top_inset,
                      float bottom_inset, TerminalFace face, const vantor::LineLayout& probe);

/// In logical pixels, like all that follows; empty outside of the grid.
vantor::Bounds cell_bounds(const CellMetrics& metrics, ScreenCellPlace cell);
std::optional<ScreenCellPlace> pixel_to_cell(const CellMetrics& metrics, vantor::Point point);
/// What a terminal fills with its background: the window without its insets, as far as it
/// lies in `bounds`.
std::optional<vantor::Bounds> terminal_grid_area(const CellMetrics& metrics,
                                                 const vantor::Bounds& bounds);

}  // namespace corvel
