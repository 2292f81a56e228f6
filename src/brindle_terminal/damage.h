// Which cells changed since the screen was last drawn, and counters that tell how its
// content moved.
#pragma once
#include <algorithm>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "brindle_terminal/cursor.h"

namespace brindle_terminal {

/// The changed cells of a line lie in the columns from left to right, both included.
struct LineDamage {
  int line = 0;
  int left = 0;
  int right = 0;

  friend bool operator==(const LineDamage&, const LineDamage&) = default;
};

/// The answer to "what has to be drawn again?". Valid until the terminal changes.
struct Damage {
  bool full = false;
  /// Top to bottom, in lines of the view; empty when everything is damaged.
  std::span<const LineDamage> lines;
};

class TermDamage {
 public:
  TermDamage(int columns, int lines) { resize(columns, lines); }

  void damage_line(int line, int left, int right) {
    if (full_) return;  // nobody asks for single lines until the next reset
    Bounds& bounds = lines_[line];
    bounds.left = std::min(bounds.left, static_cast<uint16_t>(left));
    bounds.right = std::max(bounds.right, static_cast<uint16_t>(right));
  }
  // By reference, because parts of the cursor were just written: they can be read faster alone.
  void damage_cell(const Point& point) { damage_line(point.line, point.column, point.column); }
  void damage_fully() { full_ = true; }
  /// The whole screen moved up: so does its damage, and the lines that came in are damaged.
  void scroll_up(int count);

  Damage report(Point cursor, int display_offset);
  void reset();
  /// Everything is damaged; the counters go on.
  void resize(int columns, int lines);

  /// Rows that the whole screen moved up by.
  uint64_t scrolled_lines = 0;
  /// Grows whenever lines move.
  uint64_t scroll_generation = 0;
  /// Grows whenever the screen or the history is cleared as a whole.
  uint64_t clear_generation = 0;

 private:
  struct Bounds {
    uint16_t left;
    uint16_t right;
  };

  Bounds undamaged() const { return {static_cast<uint16_t>(columns_), 0}; }

  bool full_ = true;
  int columns_ = 0;
  std::vector<Bounds> lines_;
  Point last_cursor_;
  std::vector<LineDamage> reported_;
};

}  // namespace brindle_terminal
