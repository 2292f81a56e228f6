// What formulas are looked for in: the rows of a terminal as text, and how they are drawn.
#pragma once
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "corvel/formulas/text_look.h"
#include "corvel/screen/screen_colors.h"

namespace corvel {

struct MathRow {
  std::string text;
  std::vector<TextLook> looks;
  /// The text goes on in the next row.
  bool wrapped = false;
  /// There is more in it than text, or nothing that may be read. It has no text here, except for
  /// the sign of a prompt.
  bool opaque = false;
  /// It belongs to a code block.
  bool is_code = false;

  bool is_blank() const { return !opaque && !wrapped && text.empty(); }
  friend bool operator==(const MathRow&, const MathRow&) = default;
};

/// Lengths are device pixels.
struct MathSnapshot {
  std::vector<MathRow> rows;
  /// The row that has the cursor; -1 where none is seen.
  int cursor_row = -1;
  /// The rows in view, up to but without `view_end`. The others only tell what reaches into it.
  size_t view_row = 0;
  size_t view_end = 0;
  /// The number that the first row keeps wherever it's scrolled to.
  uint64_t first_line = 0;
  bool alt_screen = false;
  bool mouse_mode = false;

  uint32_t width_px = 0;
  float cell_width = 0;
  float line_height = 0;
  /// The height at which text stands, from the top of its row.
  float base_line = 0;
  /// An em of a formula's letters.
  float font_px = 0;
  ScreenColors colors;

  /// Text leaves so much of its row free, above and below: a formula beside it may reach there.
  int free_edge() const { return static_cast<int>(line_height / 8); }
  /// Formulas are laid out in rows of a whole height. The terminal's may be a pixel higher or not,
  /// which depends on where they are scrolled to, and no formula may.
  int row_height() const { return static_cast<int>(line_height); }
  int row_top(size_t row) const { return static_cast<int>(row) * row_height(); }
  /// The height at which the terminal draws the row, from the top of the view; less than 0 above
  /// it.
  int drawn_top(size_t row) const {
    const double rows = static_cast<double>(row) - static_cast<double>(view_row);
    return static_cast<int>(std::floor(rows * line_height + 0.5));
  }
};

}  // namespace corvel
