/*
 * Creates, resizes, scrolls and resets the terminal as a whole. The grids hold the text, while the
 * selection, the vi cursor, the tab stops and the damage are kept beside them and have to be
 * adjusted whenever the grids change. Hence the order within the methods: what depends on the old
 * size is worked out first, then the grids change, then the rest is fitted to them.
 */
#include "brindle_terminal/term.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "brindle_terminal/log.h"
#include "parvex/shell_marks.h"

namespace brindle_terminal {

bool Term::accepts_size(int columns, int lines) {
  constexpr int max_columns = 4096;
  constexpr int64_t max_cells = 2'000'000;
  // The 64-bit product can't overflow for any two ints. At 4,096 columns, 488 lines still fit
  // (1,998,848 cells) and 489 don't.
  return columns >= 2 && lines >= 1 && columns <= max_columns &&
         int64_t{columns} * lines <= max_cells;
}

// The second grid starts as the alternate screen and gets no history. `config.history` is read
// before `config` is moved from, since members are initialised in the order of their declaration.
Term::Term(int columns, int lines, Config config, TermListener& listener)
    : grid_(columns, lines, config.history),
      inactive_grid_(columns, lines, 0),
      region_bottom_(lines),
      damage_(columns, lines),
      config_(std::move(config)),
      listener_(&listener) {
  add_tab_stops(columns);
}

bool Term::resize(int columns, int lines) {
  if (!accepts_size(columns, lines)) return false;
  const int old_columns = this->columns();
  const int old_lines = this->lines();
  if (columns == old_columns && lines == old_lines) {
    log.debug("Term::resize dimensions unchanged");
    return true;
  }
  log.debug("New num_cols is {} and num_lines is {}", columns, lines);

  // How far the text on the screen moves down: as many lines as the history has for it.
  int least = std::min(0, lines - cursor().point.line - 1);
  int moved = std::min(std::max(lines - old_lines, least), grid_.history_size());
  vi_cursor_.line += moved;

  bool alternate = has_mode(TermMode::AlternateScreen);
  // The flag is true for whichever grid is the primary screen at the moment.
  grid_.resize(columns, lines, !alternate);
  inactive_grid_.resize(columns, lines, alternate);

  if (columns != old_columns) {
    selection_.reset();
    add_tab_stops(columns);
  } else if (selection_) {
    // Needs the resized grid for its history size. The sign flips because rotate_selection()
    // counts upwards, and the larger height lets every line of the taller screen take part.
    selection_ =
        rotate_selection(*selection_, with_history, std::max(lines, old_lines), -moved, grid_);
  }
  keep_vi_cursor_in_view();
  region_top_ = 0;
  region_bottom_ = lines;
  damage_.resize(columns, lines);
  return true;
}

int Term::scroll_display(int delta) {
  int old_offset = grid_.display_offset();
  // Added in 64 bits, so that a huge `delta` can't overflow. With offset 3 and 10 lines of
  // history, a delta of 20 stops at 10 and returns 13; a delta of -5 stops at 0 and returns -2.
  int64_t wanted = int64_t{old_offset} + delta;
  grid_.set_display_offset(static_cast<int>(std::clamp<int64_t>(wanted, 0, grid_.history_size())));
  int offset = grid_.display_offset();
  keep_vi_cursor_in_view();
  if (has_mode(TermMode::Vi) && selection_ && !selection_->is_empty()) {
    // In vi mode the end of the selection follows the vi cursor, which may just have been pushed
    // along by the view.
    selection_->end.point = vi_cursor_;
    selection_->order_points();
  }
  if (offset != old_offset) {
    listener_->mouse_cursor_dirty();
    ++damage_.scroll_generation;
    damage_.damage_fully();
  }
  return static_cast<int>(wanted - offset);
}

void Term::keep_vi_cursor_in_view() {
  // Scrolled back by 5, a screen of 24 lines shows the lines -5 to 18.
  int top = -grid_.display_offset();
  vi_cursor_.line = std::clamp(vi_cursor_.line, top, top + lines() - 1);
  vi_cursor_.column = std::min(vi_cursor_.column, columns() - 1);
}

Damage Term::damage() {
  if (has_mode(TermMode::Insert)) damage_.damage_fully();
  return damage_.report(cursor().point, grid_.display_offset());
}

void Term::set_eviction_observer(EvictionObserver observer) {
  // The grids trade places while the alternate screen is shown, so the primary one has to be
  // looked up.
  Grid& primary = has_mode(TermMode::AlternateScreen) ? inactive_grid_ : grid_;
  primary.eviction_observer = std::move(observer);
}

void Term::bell() {
  log.trace("Bell");
  listener_->bell();
}

void Term::substitute() {
  log.trace("[unimplemented] Substitute");
}

void Term::mark_line(parvex::SemanticMark mark) {
  log.trace("Semantic prompt: {}", parvex::to_string(mark));
  grid_.cursor_row().add_marker(std::to_underlying(mark));
}

void Term::reset_state() {
  // Has to come before the mode is reset, which is what tells that the grids are swapped.
  // Otherwise the primary screen would remain the inactive one.
  if (has_mode(TermMode::AlternateScreen)) std::swap(grid_, inactive_grid_);
  grid_.reset();
  inactive_grid_.reset();
  mode_ = (mode_ & TermMode::Vi) | TermMode::Initial;
  win32_input_ = false;
  region_top_ = 0;
  region_bottom_ = lines();
  active_charset_ = 0;
  // add_tab_stops() only fills columns past the end of the list, so the list has to be empty to
  // get the default stops everywhere.
  tab_stops_.clear();
  add_tab_stops(columns());
  cursor_style_.reset();
  keyboard_stack_.clear();
  inactive_keyboard_stack_.clear();
  title_.reset();
  title_stack_.clear();
  selection_.reset();
  vi_cursor_ = {};
  ++damage_.scroll_generation;
  ++damage_.clear_generation;
  damage_.damage_fully();
  listener_->cursor_blinking_change();
}

}  // namespace brindle_terminal
