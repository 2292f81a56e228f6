// Moving the cursor, and tab stops.
#include <algorithm>

#include "brindle_terminal/log.h"
#include "brindle_terminal/term.h"

namespace brindle_terminal {

void Term::go_to(int line, int column) {
  move_to(has_mode(TermMode::Origin) ? line + region_top_ : line, column);
}

void Term::goto_line(int line) {
  go_to(line, cursor().point.column);
}

void Term::goto_col(int column) {
  // The cursor's line is already one of the screen. Going through go_to() would add the top of the
  // region a second time in origin mode.
  move_to(cursor().point.line, column);
}

/// `line` is one of the screen, also in origin mode, which only keeps the cursor within the
/// scrolling region.
void Term::move_to(int line, int column) {
  log.trace("Going to: line={}, col={}", line, column);
  bool origin = has_mode(TermMode::Origin);
  int first = origin ? region_top_ : 0;
  int last = origin ? region_bottom_ - 1 : lines() - 1;
  // Both the cell that the cursor leaves and the one it reaches need drawing, so damage is
  // recorded before and after the move.
  damage_.damage_cell(cursor().point);
  cursor().point = {std::clamp(line, first, last), std::clamp(column, 0, columns() - 1)};
  cursor().wrap_pending = false;
  damage_.damage_cell(cursor().point);
}

void Term::move_up(int lines) {
  // Stops at the edge of the screen, or of the region in origin mode, and never scrolls.
  move_to(cursor().point.line - lines, cursor().point.column);
}
void Term::move_down(int lines) {
  move_to(cursor().point.line + lines, cursor().point.column);
}
void Term::move_up_and_cr(int lines) {
  move_to(cursor().point.line - lines, 0);
}
void Term::move_down_and_cr(int lines) {
  move_to(cursor().point.line + lines, 0);
}

void Term::move_forward(int columns) {
  move_to_column(cursor().point.column + columns);
}
void Term::move_backward(int columns) {
  move_to_column(cursor().point.column - columns);
}
void Term::backspace() {
  log.trace("Backspace");
  // In the first column the cursor stays where it is; it doesn't go back to the line above.
  move_to_column(cursor().point.column - 1);
}
void Term::carriage_return() {
  log.trace("Carriage return");
  move_to_column(0);
}

void Term::move_to_column(int column) {
  // These are references into the cursor, so the damage has to be recorded before `old_column` is
  // overwritten. The min and max are there because the move can go either way.
  auto& [line, old_column] = cursor().point;
  column = std::clamp(column, 0, columns() - 1);
  damage_.damage_line(line, std::min(column, old_column), std::max(column, old_column));
  old_column = column;
  cursor().wrap_pending = false;
}

/// The next stop to the right, or the last column.
int Term::next_tab_stop(int column) const {
  // Steps first, so a stop under the cursor doesn't count: with 80 columns and default stops, 0
  // leads to 8 and 72 to 79. From the last column the bounds check ends the loop before the list
  // is read past its end.
  do ++column;
  while (column < columns() - 1 && !tab_stops_[column]);
  return std::min(column, columns() - 1);
}

void Term::put_tab() {
  // With a wrap pending, the tab only wraps the line; it neither marks a cell nor goes on to a
  // stop.
  if (cursor().wrap_pending) return wrap_line();
  auto& [line, column] = cursor().point;
  // The tab stays in the text for whoever copies it.
  Cell& cell = grid_.row(line).at(column);
  // Only a blank turns into a tab, so a tab that passes over text leaves it alone.
  if (cell.character == U' ') cell.character = U'\t';
  int next = next_tab_stop(column);
  damage_.damage_line(line, column, next);
  column = next;
}

void Term::move_forward_tabs(int count) {
  auto& [line, column] = cursor().point;
  // Unlike put_tab(), this writes nothing into the cells and leaves a pending wrap as it is.
  int start = column;
  while (count-- > 0 && column < columns() - 1) column = next_tab_stop(column);
  damage_.damage_line(line, start, column);
}

void Term::move_backward_tabs(int count) {
  auto& [line, column] = cursor().point;
  int start = column;
  while (count-- > 0) {
    int stop = column - 1;
    while (stop >= 0 && !tab_stops_[stop]) --stop;
    // `column` changes only once a stop is found, so the cursor stays at the last one reached.
    // From column 20 with default stops, a count of 2 leads to 16 and then 8.
    if (stop < 0) break;
    column = stop;
  }
  damage_.damage_line(line, column, start);
  if (column != start) cursor().wrap_pending = false;
}

void Term::set_horizontal_tabstop() {
  log.trace("Setting horizontal tabstop");
  tab_stops_[cursor().point.column] = true;
}

void Term::clear_tabs(parvex::ClearTabs what) {
  log.trace("Clearing tabs: {}", what == parvex::ClearTabs::All ? "All" : "Current");
  if (what == parvex::ClearTabs::All) {
    // Keeps the length of the list, because the other methods index it by column without a check.
    tab_stops_.assign(tab_stops_.size(), false);
  } else {
    tab_stops_[cursor().point.column] = false;
  }
}

/// Columns from the present end of the list on get a stop at every eighth.
void Term::add_tab_stops(int columns) {
  auto column = static_cast<int>(tab_stops_.size());
  // A narrower screen cuts the list, so stops set there are lost: from 80 to 40 columns and back,
  // columns 40 to 79 have the default stops again.
  tab_stops_.resize(columns);
  for (; column < columns; ++column) tab_stops_[column] = column % 8 == 0;
}

void Term::save_cursor_position() {
  log.trace("Saving cursor position");
  // Kept in the grid, so each screen has a saved cursor of its own. The whole cursor is copied,
  // with its charsets and a pending wrap.
  grid_.saved_cursor = cursor();
}

void Term::restore_cursor_position() {
  log.trace("Restoring cursor position");
  damage_.damage_cell(cursor().point);
  cursor() = grid_.saved_cursor;
  damage_.damage_cell(cursor().point);
}

}  // namespace brindle_terminal
