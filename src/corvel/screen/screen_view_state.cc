/*
 * Copies what a terminal shows into the view and drops the marks that the new copy no longer
 * supports. sync compares the terminal's position with the last one, has export_screen update the
 * content, hands the changes to rows and links, and then checks the selection against the changed
 * rows. rows_around reads beyond the copy and counts from the position that sync stored, so it
 * yields nothing before the first sync.
 */
#include "corvel/screen/screen_view_state.h"

#include <algorithm>
#include <utility>

namespace corvel {

using brindle_terminal::TermMode;

bool ScreenViewState::sync(headless::TerminalState& terminal) {
  const brindle_terminal::Term& term = terminal.term();
  const Identity shown{.line_origin = terminal.line_origin(),
                       .alternate_screen = any(term.mode() & TermMode::AlternateScreen),
                       .display_offset = term.grid().display_offset()};
  bool had_selection = false;
  if (identity_ != shown) {
    // New lines don't move a view of the history: there the changed rows say what is left.
    const bool stays_in_history =
        identity_ && identity_->display_offset != 0 && shown.display_offset != 0;
    // Going from offset 2 to 3 leaves the selection to the row check below, while going from 0 to
    // 2 ends it here.
    if (!stays_in_history) had_selection = clear_selection();
    identity_ = shown;
    caret.stop();
  }

  std::optional<headless::ExportResult> changes = export_screen(terminal, content);
  // Even with nothing exported, a selection that ended above still has to vanish from the window.
  if (!changes) return had_selection;
  rows.apply_damage(*changes, content.rows.size());
  links.apply_damage(*changes, content.rows.size());

  // An empty list means that all rows changed, so is_changed must test this before it indexes the
  // list.
  const bool is_all_new = changes->changed_rows.empty();
  if (is_all_new) clear_selection();
  auto is_changed = [&](size_t row) { return is_all_new || changes->changed_rows[row] != 0; };
  bool any_changed = changes->scrolled > 0;
  for (int row = 0; row < std::ssize(content.rows); ++row) {
    if (!is_changed(row)) continue;
    any_changed = true;
    if (!selection) continue;
    const auto [start, end] = selection->range();
    if (row >= start.row && row <= end.row) clear_selection();
  }
  if (any_changed) hovered_link.reset();
  return true;
}

std::vector<headless::ScreenRow> ScreenViewState::rows_around(
    const headless::TerminalState& terminal, int first, int end) const {
  std::vector<headless::ScreenRow> rows;
  if (!identity_) return rows;
  // The terminal may have gone on since it was looked at.
  const uint64_t newer = terminal.line_origin() - identity_->line_origin;
  const brindle_terminal::Grid& grid = terminal.term().grid();
  // Had the origin gone back, the unsigned difference would wrap to a huge number and end here
  // too.
  if (newer > static_cast<uint64_t>(grid.history_size())) return rows;
  // Seen at offset 2 with one newer line since, row 0 is now grid line -3.
  const int top = -identity_->display_offset - static_cast<int>(newer);
  read_lines(terminal, top + first, top + end, rows);
  // Callers find rows by their position, so an incomplete result counts as none.
  if (std::ssize(rows) != end - first) rows.clear();
  return rows;
}

bool ScreenViewState::clear_selection() {
  selecting = false;
  return std::exchange(selection, std::nullopt).has_value();
}

bool ScreenViewState::hover(std::optional<ScreenCellPlace> cell) {
  std::optional<LinkRanges> item = cell ? links.item_at(content, *cell) : std::nullopt;
  return std::exchange(hovered_link, item) != item;
}

void ScreenViewState::reset() {
  clear_selection();
  clear_hover();
  links.set_files({});
  caret.stop();
}

}  // namespace corvel
