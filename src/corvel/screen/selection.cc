/*
 * Turns presses, moves and releases into a selection, a text to copy, a mouse report or an item to
 * open. press_on_screen starts a gesture that may carry a report or an item beside the new
 * selection. drag_selection_to drops both once the pointer has moved, and finish_selection_gesture
 * decides by what is left. The selection itself lives in the view and the gesture keeps where it
 * began, so the same pair has to go through all three calls.
 */
#include "corvel/screen/selection.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/utf8.h"
#include "corvel/screen/find_items.h"
#include "corvel/screen/screen_view_state.h"

namespace corvel {
namespace {

using brindle_terminal::Flags;
using headless::ScreenCell;
using headless::ScreenRow;
using vantor::MouseButton;

/// Is this cell the right half of the character beside it?
bool splits_character(const ScreenRow& row, int column) {
  // The column may equal the row's length, as the end of a range does; the bounds are tested
  // before any cell is read.
  return column > 0 && column < std::ssize(row.cells) &&
         any(row.cells[column].flags & Flags::WideSpacer) &&
         any(row.cells[column - 1].flags & Flags::Wide);
}

/// The column behind the last character that isn't blank.
int end_of_text(const ScreenRow& row) {
  // extra counts from 1, with 0 for none. A blank that carries a mark is text and mustn't be cut
  // off.
  auto is_blank = [&](const ScreenCell& cell) {
    bool has_marks = cell.extra && !row.extras[cell.extra - 1].zero_width.empty();
    return !has_marks && (!cell.character || cell.character == U' ' || cell.character == U'\t');
  };
  auto last = std::find_if_not(row.cells.rbegin(), row.cells.rend(), is_blank);
  return static_cast<int>(row.cells.rend() - last);
}

/// Appends what can be copied of a row's cells.
void append_text(const ScreenRow& row, ColumnRange columns, std::string& text) {
  constexpr int tab_stop = 8;
  int tab_end = 0;
  for (int column = columns.first; column < columns.end; ++column) {
    const ScreenCell& cell = row.cells[column];
    // A tab is copied, and not the blanks that it moved over.
    if (cell.is_spacer() || (cell.character == U' ' && column < tab_end)) continue;
    // A tab in column 1 gives (1 / 8 + 1) * 8 = 8, so the blanks in columns 2 to 7 are skipped.
    // Another character sets it back to 0, and blanks behind that are copied again.
    tab_end = cell.character == U'\t' ? (column / tab_stop + 1) * tab_stop : 0;
    base::append_char(text, cell.character ? cell.character : U' ');
    if (cell.extra == 0) continue;
    for (char32_t mark : row.extras[cell.extra - 1].zero_width) base::append_char(text, mark);
  }
}

/// The place between cells that is nearest to the pointer.
ScreenCellPlace nearest_boundary(const CellMetrics& metrics, ScreenCellPlace cell,
                                 vantor::Point point) {
  auto left = [&](int column) {
    return static_cast<float>(metrics.column_left(column)) / metrics.scale;
  };
  int next = std::min<int>(cell.column + 1, metrics.cols);
  // If column 1 reaches from 10 to 20, its middle is 15: a point at 14 gives boundary 1, one at 16
  // gives boundary 2.
  bool is_in_right_half = point.x >= (left(cell.column) + left(next)) / 2;
  return {cell.row, cell.column + is_in_right_half};
}

}  // namespace

// ---- What is selected ----

ColumnRange selected_columns(const ScreenSelection& selection, int row, const ScreenRow& content) {
  if (!selection.head) return {};
  const auto [first, last] = selection.range();
  if (row < first.row || row > last.row) return {};

  const int length = static_cast<int>(content.cells.size());
  ColumnRange columns{row == first.row ? first.column : 0, row == last.row ? last.column : length};
  if (selection.is_block) {
    // The ends are in reading order, so a block dragged from row 0, column 3 to row 2, column 1
    // has its columns the wrong way round. Sorted they are 1 and 3, and the end becomes 4 because
    // both cells belong to the block.
    auto [left, right] = std::minmax(first.column, last.column);
    columns = {left, right + 1};
  }
  columns.end = std::min(columns.end, length);
  // This comes before the widening: an empty range in the middle of a wide character would
  // otherwise grow to the whole of it.
  if (columns.is_empty()) return {};
  if (splits_character(content, columns.first)) --columns.first;
  if (splits_character(content, columns.end)) ++columns.end;
  return columns;
}

std::optional<std::string> selection_text_from_rows(const std::optional<ScreenSelection>& selection,
                                                    std::span<const ScreenRow> rows,
                                                    int first_row) {
  if (!selection || !selection->head) return std::nullopt;
  const int first = selection->range().start.row;
  const int last = selection->range().end.row;
  // Rows that don't cover the whole selection give no text, rather than a part of it.
  if (first < first_row || last - first_row >= std::ssize(rows)) return std::nullopt;

  std::string text;
  for (int row = first; row <= last; ++row) {
    const ScreenRow& content = rows[row - first_row];
    ColumnRange columns = selected_columns(*selection, row, content);
    bool goes_on = content.wraps && !selection->is_block;
    // What lies behind a line's end isn't part of it.
    if (!goes_on && !selection->is_block) columns.end = std::min(columns.end, end_of_text(content));
    append_text(content, columns, text);
    if (row < last && !goes_on) text += '\n';
  }
  if (text.empty()) return std::nullopt;
  return text;
}

std::optional<std::string> selected_text(const ScreenViewState& view,
                                         headless::Terminal& terminal) {
  if (!view.selection) return std::nullopt;
  const auto [start, end] = view.selection->range();
  // Inside the view the copy is read, so the text is the one that was seen, and the terminal
  // needn't be locked.
  if (start.row >= 0 && end.row < std::ssize(view.content.rows))
    return selection_text_from_rows(view.selection, view.content.rows);
  // If the terminal no longer has these rows, rows_around returns an empty list, which gives no
  // text.
  return selection_text_from_rows(
      view.selection, view.rows_around(*terminal.lock(), start.row, end.row + 1), start.row);
}

// ---- The pointer ----

std::optional<PointedText> pointed_text(const CellMetrics& metrics, vantor::Point point) {
  const std::optional<ScreenCellPlace> cell = pixel_to_cell(metrics, point);
  if (!cell) return std::nullopt;
  const ScreenCellPlace boundary = nearest_boundary(metrics, *cell, point);
  return PointedText{
      .point = point, .cell = *cell, .character = cell, .range = {boundary, boundary}};
}

std::optional<SelectionGesture> press_on_screen(ScreenViewState& view,
                                                const std::optional<PointedText>& place,
                                                headless::Terminal& terminal,
                                                const vantor::ButtonPress& press,
                                                ActivePaneKey pane) {
  const vantor::Modifiers& held = press.modifiers;
  const bool is_left = press.button == MouseButton::Left;
  const bool is_reported =
      is_left || press.button == MouseButton::Right || press.button == MouseButton::Middle;
  // The click that brings a window to the front does nothing else.
  if (!is_reported || held.platform || held.function || press.first_mouse) return std::nullopt;
  if (!place) return std::nullopt;

  SelectionGesture gesture{.button = press.button, .press = *place, .pane = std::move(pane)};
  const bool opens_item = is_left && held == vantor::Modifiers{.control = true};
  // Shift, and Control without Alt, keep the click from the program. Alt alone or with Control
  // lets it be reported, but starts no selection.
  const bool is_ours = held.shift || (held.control && !held.alt);
  if (!is_ours) gesture.report = mouse_report_context(*terminal.lock(), place->cell, held);
  // The other buttons matter only to the program: without a report their release would have
  // nothing to do.
  if (!is_left && !gesture.report) return std::nullopt;
  if (held.shift && held.alt) return std::nullopt;
  if (opens_item && place->character)
    gesture.item = find_screen_item(view.content, *place->character);

  if (is_left && !held.alt) {
    // A block starts at a cell and without a head, so a mere click marks nothing. The other kind
    // starts with both ends on one boundary, which is empty as well.
    ScreenCellPlace start = held.shift ? place->cell : place->range.start;
    view.selection = ScreenSelection{.anchor = start, .is_block = held.shift};
    if (!held.shift) view.selection->head = start;
    view.selecting = true;
  }
  return gesture;
}

// Outside the cells or in another cell, the pointer has left whatever the distance. Within the
// cell it takes 2 in one direction: from (14, 5) to (15, 6) is still a click.
static bool has_left(const PointedText& press, const std::optional<PointedText>& place) {
  constexpr float tremble = 2;
  if (!place || place->cell != press.cell) return true;
  const vantor::Point way = place->point - press.point;
  return std::abs(way.x) >= tremble || std::abs(way.y) >= tremble;
}

bool drag_selection_to(SelectionGesture& gesture, ScreenViewState& view,
                       const std::optional<PointedText>& place) {
  // moved isn't set back, so returning to the pressed cell doesn't turn a drag into a click again.
  if (has_left(gesture.press, place)) {
    gesture.moved = true;
    gesture.item.reset();
    gesture.report.reset();
  }
  // Without a place the selection stays as it was last. Once sync has ended the selection,
  // selecting is false too, and a button that is still held doesn't bring it back.
  if (!gesture.moved || gesture.button != MouseButton::Left || !view.selection || !view.selecting ||
      !place)
    return false;
  ScreenSelection now = *view.selection;
  if (now.is_block) {
    now.head = place->cell;
  } else {
    // Worked out from the press each time, so the selection can shrink and change sides: pressed
    // at boundary 4 with the pointer at 2, it runs from 2 to 4.
    now.anchor = std::min(gesture.press.range.start, place->range.start);
    now.head = std::max(gesture.press.range.end, place->range.end);
  }
  return std::exchange(view.selection, now) != now;
}

ReleaseOutcome finish_selection_gesture(SelectionGesture gesture, ScreenViewState& view,
                                        const std::optional<PointedText>& place,
                                        headless::Terminal& terminal,
                                        const vantor::ButtonRelease& release,
                                        const ActivePaneKey& pane) {
  // A release may come without a move before it, so its place is taken over first.
  drag_selection_to(gesture, view, place);
  // Cleared before the first return, so that it doesn't outlast the gesture on any path.
  const bool was_selecting = std::exchange(view.selecting, false);
  if (gesture.pane != pane) return {};

  if (gesture.moved) {
    if (!was_selecting) return {};
    if (auto text = selected_text(view, terminal)) return CopyText{*std::move(text)};
    return {};
  }

  if (was_selecting) view.selection.reset();  // nothing was marked
  if (gesture.report) {
    // The mouse mode or the held keys may have changed since the press. Unless the context is
    // still the same, nothing is sent.
    if (!place ||
        gesture.report != mouse_report_context(*terminal.lock(), place->cell, release.modifiers))
      return {};
    auto bytes = encode_mouse_click(*gesture.report, release.button, place->cell);
    return bytes ? ReleaseOutcome(SendReport{*std::move(bytes)}) : ReleaseOutcome();
  }
  if (!gesture.item) return {};
  // press.character has a value here, because press_on_screen looks for an item only where there
  // is one.
  OpenItem pressed{*std::move(gesture.item), *gesture.press.character, std::move(gesture.pane),
                   std::move(gesture.file)};
  return is_still_there(pressed, pane, view.content) ? ReleaseOutcome(std::move(pressed))
                                                     : ReleaseOutcome();
}

}  // namespace corvel
