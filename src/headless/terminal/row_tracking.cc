/*
 * Turns a terminal's damage into marks for two readers, each of which takes and empties only its
 * own; scrolling is kept as a count for the screen, while for the pane it marks everything.
 */
#include "headless/terminal/row_tracking.h"

#include <algorithm>
#include <utility>

namespace headless {

void RowChanges::scroll(size_t lines, size_t rows) {
  marks.resize(rows);
  // Of 5 rows with only row 2 marked, a scroll by 2 leaves rows 0, 3 and 4 marked. lines must not
  // exceed rows, which track makes sure of.
  std::shift_left(marks.begin(), marks.end(), static_cast<std::ptrdiff_t>(lines));
  std::fill(marks.end() - static_cast<std::ptrdiff_t>(lines), marks.end(), 1);
  scrolled += lines;
}

void RowChanges::clear() {
  scrolled = 0;
  all = false;
  marks.clear();
}

void RowTracking::track(brindle_terminal::Term& term) {
  const auto rows = static_cast<size_t>(term.lines());
  const uint64_t moved = term.scrolled_lines() - seen_scrolled_;
  seen_scrolled_ = term.scrolled_lines();
  const brindle_terminal::Damage damage = term.damage();
  // A view that is scrolled back doesn't move with the screen.
  bool is_scrolled_back = term.grid().display_offset() != 0;
  if (damage.full || is_scrolled_back || moved + screen_.scrolled >= rows) {
    screen_.all = pane_.all = true;
  } else {
    if (moved > 0) {
      screen_.scroll(moved, rows);
      pane_.all = true;
    }
    // These lines are counted after the scrolling, so the older marks must have moved up first.
    for (const brindle_terminal::LineDamage& damaged : damage.lines) {
      screen_.mark(static_cast<size_t>(damaged.line), rows);
      pane_.mark(static_cast<size_t>(damaged.line), rows);
    }
  }
  term.reset_damage();
}

void RowTracking::take(RowChanges& from, RowChanges& to) {
  std::swap(from, to);
  from.clear();
}

}  // namespace headless
