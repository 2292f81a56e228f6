/*
 * Keeps a range of changed columns for each screen line, moves the ranges along when the screen
 * scrolls, and lists them in lines of the view.
 */
#include "brindle_terminal/damage.h"

namespace brindle_terminal {

void TermDamage::scroll_up(int count) {
  if (full_) return;
  if (count >= static_cast<int>(lines_.size())) return damage_fully();
  std::shift_left(lines_.begin(), lines_.end(), count);
  std::fill(lines_.end() - count, lines_.end(), Bounds{0, static_cast<uint16_t>(columns_ - 1)});
  // The old cursor's picture moved up too, and report has to damage it where it is now.
  last_cursor_.line = std::max(last_cursor_.line - count, 0);
}

Damage TermDamage::report(Point cursor, int display_offset) {
  // Done before the test for full damage, so that the next report knows this cursor in either
  // case.
  Point old_cursor = std::exchange(last_cursor_, cursor);
  if (full_) return {.full = true};
  damage_cell(old_cursor);
  damage_cell(cursor);
  reported_.clear();
  int visible = static_cast<int>(lines_.size()) - display_offset;
  for (int line = 0; line < visible; ++line) {
    auto [left, right] = lines_[line];
    if (left <= right) reported_.push_back({line + display_offset, left, right});
  }
  return {.lines = reported_};
}

void TermDamage::reset() {
  full_ = false;
  std::ranges::fill(lines_, undamaged());
}

void TermDamage::resize(int columns, int lines) {
  full_ = true;
  columns_ = columns;
  lines_.assign(lines, undamaged());
  reported_.reserve(lines);
  last_cursor_ = {};
}

}  // namespace brindle_terminal
