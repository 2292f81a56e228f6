// One screen: its rows, the history above them, and the cursor.
//
// Lines are numbered from the top of the screen, 0 to lines() - 1; the history has the
// negative ones, down to -history_size(). A terminal has two grids, of which only the
// primary one keeps a history.
#pragma once
#include <cstdint>
#include <functional>

#include "brindle_terminal/cursor.h"
#include "brindle_terminal/row_ring.h"

namespace brindle_terminal {

/// Sees rows just before the history loses them, oldest first.
using EvictionObserver = std::function<void(const Row&)>;

class Grid {
 public:
  Grid(int columns, int lines, int history_limit);

  int columns() const { return columns_; }
  int lines() const { return rows_.lines(); }
  int history_size() const { return rows_.history(); }
  /// How many rows the history has room for. They are more than it was made for while the
  /// screen is narrower than before and needs several rows for a line of the history.
  int history_limit() const { return rows_.history_limit(); }
  /// How many lines have ever gone from the screen into the history.
  uint64_t passed_lines() const { return passed_lines_; }
  /// How many lines the view is scrolled back into the history; 0 shows the screen.
  int display_offset() const { return display_offset_; }

  const Row& row(int line) const { return rows_[line]; }
  const Cell& cell(Point point) const { return row(point.line).cells()[point.column]; }

  Cursor cursor;
  Cursor saved_cursor;

  // What follows is for the terminal only. Blanks get the background of the cursor's pen.

  Row& row(int line) { return rows_[line]; }
  Row& cursor_row() { return rows_[cursor.point.line]; }
  Color background() const { return cursor.pen.cell.background; }

  /// Moves the lines [top, bottom) up by `count`. What leaves the top of the screen goes
  /// into the history.
  void scroll_up(int top, int bottom, int count);
  void scroll_down(int top, int bottom, int count);
  /// Makes the lines [first, last) blank.
  void reset_lines(int first, int last);
  /// Back to how the grid was made.
  void reset();
  void clear_history();
  void set_display_offset(int offset);
  /// With `reflow`, lines that were wrapped are joined and wrapped anew.
  void resize(int columns, int lines, bool reflow);

  EvictionObserver eviction_observer;

 private:
  void show_evicted(int count);
  void remove_lines(int lines);
  void add_lines(int lines);
  void cut_or_pad(int columns);
  void wrap_anew(int columns);
  int64_t room(int columns, int lines) const;
  void put_rows(std::vector<Row> rows, int columns, int lines);

  int columns_;
  int widest_;         // the most columns that there ever were
  int history_lines_;  // that the history is made for
  int display_offset_ = 0;
  uint64_t passed_lines_ = 0;
  RowRing rows_;
};

}  // namespace brindle_terminal
