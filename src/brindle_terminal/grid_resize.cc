// Another size for a grid: lines move between the screen and the history, text is wrapped
// anew, and the cursor stays on its text.
#include <algorithm>
#include <utility>

#include "brindle_terminal/grid.h"
#include "brindle_terminal/reflow.h"

namespace brindle_terminal {
namespace {

/// Cuts rows off the end, but only blank ones, and never the first `kept`.
void drop_blank_rows(std::vector<Row>& rows, int count, size_t kept) {
  for (; count > 0 && rows.size() > kept && rows.back().occupied() == 0; --count) rows.pop_back();
}

/// A cursor that is no longer in the last column has nothing to wrap.
void keep_within(Cursor& cursor, int columns, int lines) {
  cursor.point.line = std::clamp(cursor.point.line, 0, lines - 1);
  cursor.wrap_pending &= cursor.point.column >= columns - 1;
  cursor.point.column = std::min(cursor.point.column, columns - 1);
}

}  // namespace

void Grid::resize(int columns, int lines, bool reflow) {
  if (lines < this->lines()) remove_lines(lines);
  if (lines > this->lines()) add_lines(lines);
  if (columns != columns_) reflow ? wrap_anew(columns) : cut_or_pad(columns);
  keep_within(cursor, columns, lines);
  keep_within(saved_cursor, columns, lines);
  set_display_offset(display_offset_);
}

/// Takes lines from below the cursor first; the others leave at the top.
void Grid::remove_lines(int lines) {
  int removed = this->lines() - lines;
  int pushed = std::max(cursor.point.line + 1 - lines, 0);
  std::vector<Row> rows = rows_.take();
  rows.erase(rows.end() - (removed - pushed), rows.end());
  cursor.point.line -= pushed;
  if (display_offset_ != 0) display_offset_ += pushed;
  put_rows(std::move(rows), columns_, lines);
}

/// Lines of the history come back first; blank ones follow below the text.
void Grid::add_lines(int lines) {
  int added = lines - this->lines();
  int pulled = std::min(history_size(), added);
  std::vector<Row> rows = rows_.take();
  while (rows.size() < static_cast<size_t>(lines)) rows.emplace_back(columns_);
  cursor.point.line += pulled;
  saved_cursor.point.line += pulled;
  display_offset_ = std::max(display_offset_ - added, 0);
  put_rows(std::move(rows), columns_, lines);
}

void Grid::cut_or_pad(int columns) {
  std::vector<Row> rows = rows_.take();
  for (Row& row : rows) row.set_columns(columns);
  put_rows(std::move(rows), columns, lines());
}

void Grid::wrap_anew(int columns) {
  bool grows = columns > columns_;
  int line = cursor.point.line;
  std::vector<Row> rows = rows_.take();
  size_t screen = rows.size() - lines();
  // A pending wrap is a cursor behind the row's last cell.
  Place at{screen + line, cursor.point.column + cursor.wrap_pending};
  Place view{rows.size() - 1 - display_offset_, 0};
  rows = reflow(std::move(rows), columns, at, view);

  if (at.column == columns && at.row + 1 < rows.size() && rows[at.row].wraps())
    at = {at.row + 1, 0};

  // The text stays where it is at the bottom of the screen. Blank lines there give way when
  // the cursor would leave the screen or, in a wider one, its line.
  int new_line = lines() - static_cast<int>(rows.size() - at.row);
  drop_blank_rows(rows, (grows ? line : 0) - new_line, std::max<size_t>(lines(), at.row + 1));
  while (rows.size() < static_cast<size_t>(lines())) rows.emplace_back(columns);

  cursor.point = {lines() - static_cast<int>(rows.size() - at.row), at.column};
  cursor.wrap_pending = at.column == columns;
  if (display_offset_ != 0) display_offset_ = static_cast<int>(rows.size() - 1 - view.row);
  put_rows(std::move(rows), columns, lines());
}

/// How many rows a screen of this size and its history may have. A line of a wide screen takes
/// several on a narrow one. All of them stay: the screen may be wide again in a moment.
int64_t Grid::room(int columns, int lines) const {
  const int64_t count = int64_t{lines} + history_lines_;
  if (columns >= widest_) return count;
  // The last column stays free where a wide character doesn't fit.
  const int text = columns - 1;
  return count * ((widest_ + text - 1) / text);
}

/// Puts rows back into the ring; the oldest go when there are too many.
void Grid::put_rows(std::vector<Row> rows, int columns, int lines) {
  widest_ = std::max(widest_, columns);
  if (int64_t excess = std::ssize(rows) - room(columns, lines); excess > 0) {
    auto first_kept = rows.begin() + static_cast<std::ptrdiff_t>(excess);
    if (eviction_observer) std::for_each(rows.begin(), first_kept, eviction_observer);
    rows.erase(rows.begin(), first_kept);
  }
  columns_ = columns;
  const int history = static_cast<int>(std::ssize(rows)) - lines;
  rows_.put(std::move(rows), columns, lines, std::max(history, history_lines_));
}

}  // namespace brindle_terminal
