/*
 * Copies the visible rows of a terminal into a ScreenContent and finds out what differs from the
 * copy before. export_screen() takes the scroll distance and the suspect rows from the terminal's
 * state, update_rows() moves and rewrites rows, and the shell's marks, cursor, colours, selection
 * and pointer are compared after that. A content can be updated only while its terminal, export
 * number, theme and size still match; otherwise all of it is written. read_lines() uses the same
 * row writer but compares nothing.
 */
#include "headless/terminal/export_screen.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "headless/terminal/visible_selection.h"

namespace headless {
namespace {

using brindle_terminal::Cell;
using brindle_terminal::CellExtra;
using brindle_terminal::Flags;
using brindle_terminal::Grid;
using brindle_terminal::Row;
using brindle_terminal::Term;
using brindle_terminal::TermMode;
using parvex::CursorShape;
using parvex::CursorStyle;
using parvex::NamedColor;
using parvex::SemanticMark;

// ---- Rows ----

UnderlineStyle underline_of(Flags flags) {
  if (!any(flags & Flags::AnyUnderline)) return UnderlineStyle::None;
  // Where several underline flags are set, the first in this order counts. A single line is what
  // remains.
  if (any(flags & Flags::Undercurl)) return UnderlineStyle::Curly;
  if (any(flags & Flags::DoubleUnderline)) return UnderlineStyle::Double;
  if (any(flags & Flags::DottedUnderline)) return UnderlineStyle::Dotted;
  if (any(flags & Flags::DashedUnderline)) return UnderlineStyle::Dashed;
  return UnderlineStyle::Single;
}

bool looks_like(const Cell& a, const Cell& b) {
  return a.foreground == b.foreground && a.background == b.background && a.flags == b.flags &&
         a.extra == b.extra;
}

class RowWriter {
 public:
  explicit RowWriter(const ColorTable& colors) : colors_(colors) {}

  /// Uses the memory that `to` has.
  void write(const Row& from, ScreenRow& to) {
    std::span<const Cell> cells = from.cells();
    to.cells.resize(cells.size());
    to.wraps = from.wraps();
    size_t extras = 0;
    size_t model = 0;  // the last cell with a look of its own
    for (size_t i = 0; i < cells.size(); ++i) {
      // A run of cells that look alike is resolved once: in "aaab" with a red b, look_of() runs
      // for cells 0 and 3. The copy takes the extra's number along, so the run shares one
      // ScreenExtra.
      if (i > 0 && looks_like(cells[i], cells[model])) {
        to.cells[i] = to.cells[model];
      } else {
        to.cells[i] = look_of(cells[i], from, to.extras, extras);
        model = i;
      }
      // Needed after both branches, as a copied cell still has the character of its model.
      to.cells[i].character = cells[i].character;
    }
    // look_of() overwrites the old extras from the front to reuse their memory. What the former
    // row had beyond that goes here.
    to.extras.resize(extras);
  }

 private:
  ScreenCell look_of(const Cell& cell, const Row& row, std::vector<ScreenExtra>& extras,
                     size_t& count) const {
    // Wrapping belongs to the row and the underline has its own field, so both leave the flags: a
    // bold cell with a curly underline keeps just Bold.
    ScreenCell look{.flags = cell.flags & ~(Flags::WrappedLine | Flags::AnyUnderline),
                    .foreground = colors_[cell.foreground],
                    .background = colors_[cell.background],
                    .underline = underline_of(cell.flags)};
    if (cell.extra == 0) return look;
    const CellExtra& extra = row.extra(cell);
    look.underline_color = colors_[extra.underline_color];
    if (extra.zero_width.empty() && !extra.hyperlink) return look;
    if (count == extras.size()) extras.emplace_back();
    extras[count].zero_width = extra.zero_width;
    extras[count].hyperlink = extra.hyperlink;
    // Counts from one, because 0 means that a cell has no extra. The first one gets 1 and lies at
    // extras[0].
    look.extra = static_cast<uint16_t>(++count);
    return look;
  }

  const ColorTable& colors_;
};

// Cells are compared as raw bytes, so ScreenCell must not contain padding or other bytes without a
// defined value.
bool is_same(const ScreenRow& a, const ScreenRow& b) {
  return a.wraps == b.wraps && a.cells.size() == b.cells.size() &&
         std::memcmp(a.cells.data(), b.cells.data(), a.cells.size() * sizeof(ScreenCell)) == 0 &&
         a.extras == b.extras;
}

/// Writes the rows that may have changed, and leaves marks on those that did.
void update_rows(const Term& term, ScreenContent& content) {
  RowChanges& changes = content.row_changes;
  // Where all rows are rewritten, the distance means nothing. It could also exceed the number of
  // rows after a resize, which rotate() does not allow.
  if (changes.all) changes.scrolled = 0;
  // With three rows and a distance of 1, old rows 1 and 2 become 0 and 1, and old row 0 goes last
  // to be overwritten. The marks count rows in this new order.
  std::ranges::rotate(content.rows, content.rows.begin() + static_cast<long>(changes.scrolled));
  changes.marks.resize(content.rows.size());
  const ColorTable colors(*content.theme, term.colors());
  RowWriter writer(colors);
  for (size_t i = 0; i < content.rows.size(); ++i) {
    if (!changes.all && !changes.marks[i]) continue;
    // With the view two lines back in the history, row 0 shows line -2.
    int line = static_cast<int>(i) - term.grid().display_offset();
    writer.write(term.grid().row(line), content.spare_row);
    // A mark comes in as a suspicion and goes out as a fact: a row rewritten with the same text
    // loses it. The swap saves a copy and leaves the old row's memory for the next one.
    changes.marks[i] = !is_same(content.spare_row, content.rows[i]);
    if (changes.marks[i]) std::swap(content.spare_row, content.rows[i]);
  }
}

// ---- What the shell said ----

/// Returns whether any mark is another than before.
bool update_marks(const Grid& grid, std::vector<RowMark>& marks) {
  bool changed = false;
  marks.resize(grid.lines());
  // What a prompt's command came to is written below it.
  RowMark outcome = RowMark::Prompt;
  // Goes from the bottom up, so that a command's end is met before the prompt it belongs to.
  for (int i = grid.lines() - 1; i >= 0; --i) {
    uint8_t marker = grid.row(i - grid.display_offset()).marker();
    auto has = [marker](SemanticMark mark) { return (marker & std::to_underlying(mark)) != 0; };
    RowMark mark = RowMark::None;
    if (has(SemanticMark::PromptStart)) {
      mark = outcome;
    } else if (has(SemanticMark::Mark)) {
      mark = RowMark::Bookmark;
    }
    changed |= std::exchange(marks[i], mark) != mark;

    // Comes after the row's own mark is set, since one row can hold the end of a command and the
    // next prompt. The end is for the prompt above, so it goes before PromptStart; a prompt
    // without one resets the outcome, or the prompt above would inherit it.
    if (has(SemanticMark::CommandEndFailed)) {
      outcome = RowMark::Failed;
    } else if (has(SemanticMark::CommandEndSucceeded)) {
      outcome = RowMark::Succeeded;
    } else if (has(SemanticMark::PromptStart)) {
      outcome = RowMark::Prompt;
    }
  }
  return changed;
}

// ---- The cursor and the rest ----

CursorStyle shown_style(const Term& term) {
  CursorStyle style = term.cursor_style().value_or(term.config().default_cursor_style);
  // Asked before ShowCursor, so the cursor of vi mode shows even when the program has hidden its
  // own.
  if (any(term.mode() & TermMode::Vi)) return term.config().vi_mode_cursor_style.value_or(style);
  if (!any(term.mode() & TermMode::ShowCursor)) return {.shape = CursorShape::Hidden};
  return style;
}

ScreenCursor cursor_of(const Term& term) {
  const Grid& grid = term.grid();
  CursorStyle style = shown_style(term);
  ScreenCursor cursor{.shape = style.shape,
                      .blinking = style.blinking,
                      .color = term.colors()[static_cast<size_t>(NamedColor::Cursor)]};
  const int row = grid.cursor.point.line + grid.display_offset();
  if (row >= grid.lines()) return cursor;
  cursor.row = row;
  cursor.column = grid.cursor.point.column;
  return cursor;
}

ScreenLook look_of(const TerminalState& state) {
  const Term& term = state.term();
  return {.cursor = cursor_of(term),
          .colors = TerminalColors(term.colors()),
          .selection = visible_selection(term),
          .pointer = state.pointer()};
}

}  // namespace

void read_lines(const TerminalState& state, int first, int end, std::vector<ScreenRow>& lines) {
  const Term& term = state.term();
  first = std::max(first, -term.grid().history_size());
  // With four lines of history and a screen of one, -9 to 0 becomes -4 to 0, four lines. A range
  // that ends before it starts gives none.
  lines.resize(static_cast<size_t>(std::max(std::min(end, term.lines()) - first, 0)));
  if (lines.empty()) return;
  const ColorTable colors(Theme::active(), term.colors());
  RowWriter writer(colors);
  for (ScreenRow& line : lines) writer.write(term.grid().row(first++), line);
}

bool is_latest_export(const TerminalState& state, const ScreenContent& content) {
  return content.terminal == state.id() && content.generation == state.last_export() &&
         content.theme == &Theme::active();
}

std::optional<ExportResult> export_screen(TerminalState& state, ScreenContent& content) {
  const Term& term = state.term();
  state.rows().track(state.term());
  // Must come before the check below, which may set row_changes.all, and that has to last until
  // update_rows().
  state.rows().take_screen_changes(content.row_changes);

  // Asked before the theme, terminal and generation are written further down, or it would compare
  // the content with itself.
  bool is_update = is_latest_export(state, content) && content.columns == term.columns() &&
                   content.rows.size() == static_cast<size_t>(term.lines());
  if (!is_update) {
    content.row_changes.all = true;
    content.rows.resize(term.lines());
    content.columns = term.columns();
  }
  content.theme = &Theme::active();
  update_rows(term, content);
  bool has_new_marks = update_marks(term.grid(), content.marks);
  ScreenLook look = look_of(state);
  bool has_new_look = std::exchange(content.look, look) != look;
  content.terminal = state.id();
  // The new number makes a copy held by any other content outdated.
  content.generation = state.next_export();
  content.changes = state.changes();

  const RowChanges& changes = content.row_changes;
  // The empty list of rows tells the caller to draw everything.
  if (!is_update) return ExportResult{};
  if (!has_new_marks && !has_new_look && changes.scrolled == 0 &&
      std::ranges::none_of(changes.marks, [](auto mark) { return mark != 0; })) {
    return std::nullopt;
  }
  return ExportResult{changes.scrolled, changes.marks};
}

}  // namespace headless
