// Moving lines up and down, and everything that moves along with them.
#include <algorithm>

#include "brindle_terminal/log.h"
#include "brindle_terminal/term.h"

namespace brindle_terminal {

void Term::linefeed() {
  log.trace("Linefeed");
  int next = cursor().point.line + 1;
  // `region_bottom_` is the line behind the region. On its last line the text moves and the cursor
  // stays. This test comes first, for with a full region `next` equals `lines()` as well.
  if (next == region_bottom_) return scroll_lines_up(region_top_, 1);
  if (next == lines()) return;
  damage_.damage_cell(cursor().point);
  cursor().point.line = next;
  damage_.damage_cell(cursor().point);
}

void Term::reverse_index() {
  log.trace("Reversing index");
  if (cursor().point.line == region_top_) return scroll_lines_down(region_top_, 1);
  damage_.damage_cell(cursor().point);
  cursor().point.line = std::max(cursor().point.line - 1, 0);
  damage_.damage_cell(cursor().point);
}

void Term::scroll_up(int count) {
  scroll_lines_up(region_top_, count);
}
void Term::scroll_down(int count) {
  scroll_lines_down(region_top_, count);
}

void Term::insert_blank_lines(int count) {
  log.trace("Inserting blank {} lines", count);
  // Outside the region the request is ignored. Inside, only the lines from the cursor to the
  // region's end move.
  if (in_region(cursor().point.line)) scroll_lines_down(cursor().point.line, count);
}

void Term::delete_lines(int count) {
  log.trace("\tDeleting {} lines", count);
  if (in_region(cursor().point.line)) scroll_lines_up(cursor().point.line, count);
}

// Both arguments count from 1 and include their line. "2;4" is stored as 1 and 4, the first line
// from 0 and the line behind the last.
void Term::set_scrolling_region(int top, std::optional<int> bottom) {
  int last = bottom.value_or(lines());
  if (top >= last || top > lines())
    return log.debug("Invalid scrolling region: ({};{})", top, last);
  region_top_ = top - 1;
  region_bottom_ = std::min(last, lines());
  log.trace("Setting scrolling region: ({};{})", region_top_, region_bottom_);
  go_to(0, 0);
}

/// Moves the lines from `top` to the region's end.
void Term::scroll_lines_up(int top, int count) {
  log.trace("Scrolling up relative: origin={}, lines={}", top, count);
  const int bottom = region_bottom_;
  count = std::min(count, bottom - top);
  int first = top == 0 ? -grid_.display_offset() : top;
  if (vi_cursor_.line >= first && vi_cursor_.line < bottom)
    vi_cursor_.line = std::max(vi_cursor_.line - count, first);
  grid_.scroll_up(top, bottom, count);
  if (selection_)
    selection_ = rotate_selection(*selection_, top == 0 ? with_history : top, bottom, count, grid_);

  ++damage_.scroll_generation;
  // Only a scroll of the whole screen is recorded as a movement; otherwise everything is drawn
  // anew.
  if (top == 0 && bottom == lines()) {
    damage_.scrolled_lines += count;
    damage_.scroll_up(count);
  } else {
    damage_.damage_fully();
  }
}

void Term::scroll_lines_down(int top, int count) {
  log.trace("Scrolling down relative: origin={}, lines={}", top, count);
  const int bottom = region_bottom_;
  count = std::min(count, bottom - top);
  if (vi_cursor_.line >= top && vi_cursor_.line < bottom)
    vi_cursor_.line = std::min(vi_cursor_.line + count, bottom - 1);
  grid_.scroll_down(top, bottom, count);
  // A negative count turns the selection downwards.
  if (selection_) selection_ = rotate_selection(*selection_, top, bottom, -count, grid_);

  ++damage_.scroll_generation;
  damage_.damage_fully();
}

}  // namespace brindle_terminal
