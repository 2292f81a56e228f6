#include "brindle_terminal/grid.h"

#include <algorithm>
#include <utility>

namespace brindle_terminal {

Grid::Grid(int columns, int lines, int history_limit)
    : columns_(columns),
      widest_(columns),
      history_lines_(history_limit),
      rows_(columns, lines, history_limit) {}

void Grid::scroll_up(int top, int bottom, int count) {
  count = std::min(count, bottom - top);
  if (top == 0) {
    // Must come before the advance, while the rows to go can still be reached.
    if (eviction_observer) show_evicted(count);
    if (display_offset_ != 0) display_offset_ = std::min(display_offset_ + count, history_limit());
    rows_.advance(count);
    passed_lines_ += static_cast<uint64_t>(count);
    // The lines below the region stay where they were.
    if (bottom < lines()) rows_.rotate(bottom - count, lines(), lines() - bottom);
  } else {
    rows_.rotate(top, bottom, count);
  }
  reset_lines(bottom - count, bottom);
}

void Grid::scroll_down(int top, int bottom, int count) {
  count = std::min(count, bottom - top);
  // Rotation goes upwards, so down by 1 in a region of 5 is up by 4.
  rows_.rotate(top, bottom, bottom - top - count);
  reset_lines(top, top + count);
}

/// Shows the observer the rows that go when `count` more come into the history.
void Grid::show_evicted(int count) {
  // With a limit of 100, 98 lines kept and 5 to come, the oldest 3 go. While there is room the
  // number is negative or 0 and the loop doesn't run.
  int evicted = std::min(count + history_size() - history_limit(), history_size() + lines());
  for (int i = 0; i < evicted; ++i) eviction_observer(rows_[i - history_size()]);
}

void Grid::reset_lines(int first, int last) {
  for (int line = first; line < last; ++line) rows_[line].reset(background());
}

void Grid::reset() {
  clear_history();
  cursor = saved_cursor = {};
  reset_lines(0, lines());
}

void Grid::clear_history() {
  rows_.forget_history();
  display_offset_ = 0;
}

void Grid::set_display_offset(int offset) {
  display_offset_ = std::clamp(offset, 0, history_size());
}

}  // namespace brindle_terminal
