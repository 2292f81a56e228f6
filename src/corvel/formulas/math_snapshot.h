// What formulas are looked for in: the rows of a terminal as text, and how they are drawn.
#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "corvel/formulas/code_fence.h"

namespace corvel {

struct MathRow {
  std::string text;
  /// The text goes on in the next row.
  bool wrapped = false;
  /// There is more in it than text, or nothing that may be read. It has no text here, except for
  /// the sign of a prompt.
  bool opaque = false;
  /// The code block that its line begins in.
  CodeFence fence;

  bool is_blank() const { return !opaque && !wrapped && text.empty(); }
  friend bool operator==(const MathRow&, const MathRow&) = default;
};

/// How wide the buttons of the lowest block are, in logical pixels. Nothing else stands there.
inline constexpr float button_strip_width = 34;

/// Lengths are device pixels.
struct MathSnapshot {
  std::vector<MathRow> rows;
  /// -1 where none is seen.
  int cursor_row = -1;
  /// So many rows lie above the view.
  size_t extra_rows = 0;
  /// The text of the first row may have begun above it.
  bool has_more_above = false;
  bool alt_screen = false;
  bool mouse_mode = false;

  /// What the lowest block may take, and what the others may.
  uint32_t width_px = 0;
  uint32_t full_width_px = 0;
  float cell_width = 0;
  float line_height = 0;
  /// From the top of a row.
  float base_line = 0;
  /// An em of a formula's letters.
  float font_px = 0;
  uint32_t ink = 0;  // 0xRRGGBB
};

}  // namespace corvel
