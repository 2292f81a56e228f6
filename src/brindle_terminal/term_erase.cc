// Erasing, inserting and deleting within lines, and clearing the screen.
#include <algorithm>

#include "brindle_terminal/log.h"
#include "brindle_terminal/term.h"

namespace brindle_terminal {

using parvex::ClearLine;
using parvex::ClearScreen;

/// Makes columns of the cursor's line blank.
void Term::erase(int first, int last) {
  // `last` is exclusive here but inclusive for the damage: from column 2 of 6, erase(2, 6) damages
  // 2 to 5. The blanks take the pen's background.
  grid_.cursor_row().erase(first, last, grid_.background());
  damage_.damage_line(cursor().point.line, first, last - 1);
}

void Term::clear_line(ClearLine what) {
  log.trace("Clearing line: {}", static_cast<int>(what));
  const auto& [line, column] = cursor().point;
  switch (what) {
    case ClearLine::Right:
      // Nothing is to the right of a cursor that stands behind the last column.
      if (cursor().wrap_pending) return;
      erase(column, columns());
      break;
    // The cursor's own cell goes too, hence the + 1.
    case ClearLine::Left: erase(0, column + 1); break;
    case ClearLine::All: erase(0, columns()); break;
  }
  drop_selection_in(line, line);
}

void Term::clear_screen(ClearScreen what) {
  log.trace("Clearing screen: {}", static_cast<int>(what));
  const auto& [line, column] = cursor().point;
  switch (what) {
    case ClearScreen::Below:
      erase(column, columns());
      grid_.reset_lines(line + 1, lines());
      drop_selection_in(line, lines());
      break;
    case ClearScreen::Above:
      grid_.reset_lines(0, line);
      erase(0, column + 1);
      drop_selection_in(0, line);
      break;
    case ClearScreen::All:
      ++damage_.clear_generation;
      // The alternate screen keeps no history, so its lines are reset in place.
      has_mode(TermMode::AlternateScreen) ? grid_.reset_lines(0, lines()) : clear_viewport();
      selection_.reset();
      break;
    case ClearScreen::Saved:
      ++damage_.clear_generation;
      if (grid_.history_size() == 0) break;
      // Lines of the history have negative numbers, from the oldest at -history_size() to -1 just
      // above the screen.
      drop_selection_in(-grid_.history_size(), -1);
      grid_.clear_history();
      // The vi cursor may have stood on a line that is now gone.
      vi_cursor_.line = std::clamp(vi_cursor_.line, 0, lines() - 1);
      break;
  }
  damage_.damage_fully();
}

/// Moves the text on the screen into the history.
void Term::clear_viewport() {
  // Counts up to the last line with content, so empty lines between texts are kept: "ab", "",
  // "cd", "" gives 3.
  int used = lines();
  while (used > 0 && grid_.row(used - 1).occupied() == 0) --used;
  int old_offset = grid_.display_offset();
  grid_.scroll_up(0, lines(), used);
  grid_.reset_lines(0, lines() - used);
  if (used == 0) return;
  damage_.scrolled_lines += used;
  ++damage_.scroll_generation;
  // If scrolling raised the display offset, the vi cursor goes up by as much and keeps its place
  // in the view: with an offset that grows from 3 to 5, line -1 becomes -3.
  int line = vi_cursor_.line - (grid_.display_offset() - old_offset);
  vi_cursor_.line = std::clamp(line, -grid_.history_size(), lines() - 1);
}

void Term::drop_selection_in(int first_line, int last_line) {
  if (selection_ && selection_->meets_lines(first_line, last_line)) selection_.reset();
}

void Term::erase_chars(int count) {
  int column = cursor().point.column;
  log.trace("Erasing chars: count={}, col={}", count, column);
  // A count that goes past the edge is cut: 9 at column 4 of 6 erases columns 4 and 5.
  erase(column, std::min(column + count, columns()));
}

void Term::delete_chars(int count) {
  grid_.cursor_row().remove(cursor().point.column, count, grid_.background());
  // Everything right of the cursor moves, so the damage isn't limited to the removed cells.
  damage_.damage_line(cursor().point.line, 0, columns() - 1);
}

void Term::insert_blank(int count) {
  grid_.cursor_row().insert_blanks(cursor().point.column, count, grid_.background());
  damage_.damage_line(cursor().point.line, 0, columns() - 1);
}

void Term::decaln() {
  log.trace("Decalnning");
  for (int line = 0; line < lines(); ++line) {
    Row& row = grid_.row(line);
    // The default background, whatever the pen has. The cursor isn't moved either.
    row.reset(NamedColor::Background);
    std::fill_n(row.overwrite(0, columns()), columns(), Cell{.character = U'E'});
  }
  damage_.damage_fully();
}

}  // namespace brindle_terminal
