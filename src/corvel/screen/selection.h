// What the user has marked on the screen, and the presses and drags that mark it.
//
//   press     gesture = press_on_screen(view, pointed_text(metrics, press.position), ...)
//   move      if (gesture && drag_selection_to(*gesture, view, pointed_text(...))) draw again
//   release   finish_selection_gesture(*gesture, ...) says what is to be done
//
// What is selected are cells, also where formulas are drawn in place of their text.
//
// The gesture is the window's; everything else that the window does drops it. The terminal
// has a selection of its own (`brindle_terminal/selection.h`), which isn't used here.
#pragma once
#include <algorithm>
#include <optional>
#include <span>
#include <string>
#include <variant>

#include "corvel/backend/active_pane_key.h"
#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/mouse_report.h"
#include "corvel/screen/open_item.h"
#include "headless/terminal/export_screen.h"
#include "vantor/values/input_event.h"

namespace corvel {

struct ScreenViewState;

/// From one place between cells to another: column 3 lies before the fourth cell.
struct CellRange {
  ScreenCellPlace start;
  ScreenCellPlace end;
  friend bool operator==(const CellRange&, const CellRange&) = default;
};

/// What lies between the press of the button and the pointer. In a block these are cells, both
/// included; else places between cells. A formula is marked as a whole, and may reach into rows
/// above the view, which are negative, and below it.
struct ScreenSelection {
  ScreenCellPlace anchor;
  /// None in a block whose pointer hasn't moved yet.
  std::optional<ScreenCellPlace> head;
  bool is_block = false;

  /// In the order in which one reads.
  CellRange range() const {
    const ScreenCellPlace other = head.value_or(anchor);
    return {std::min(anchor, other), std::max(anchor, other)};
  }
  friend bool operator==(const ScreenSelection&, const ScreenSelection&) = default;
};

/// Columns from `first` up to but without `end`.
struct ColumnRange {
  int first = 0;
  int end = 0;
  bool is_empty() const { return first >= end; }
  friend bool operator==(const ColumnRange&, const ColumnRange&) = default;
};
/// What is selected of a row: wide characters only as a whole.
ColumnRange selected_columns(const ScreenSelection& selection, int row,
                             const headless::ScreenRow& content);

/// The selected text as it is to be copied. None when there is none. `rows` begin with the view's
/// row `first_row`.
std::optional<std::string> selection_text_from_rows(const std::optional<ScreenSelection>& selection,
                                                    std::span<const headless::ScreenRow> rows,
                                                    int first_row = 0);
/// The same for the terminal that is shown.
std::optional<std::string> selected_text(const ScreenViewState& view, headless::Terminal& terminal);

/// What the pointer is on.
struct PointedText {
  vantor::Point point;
  /// The cell that programs are told of: the one with the text that is seen there.
  ScreenCellPlace cell;
  /// The one whose character is seen there.
  std::optional<ScreenCellPlace> character;
  /// The beginning or the end of a selection that is dragged from or to there: a place between two
  /// characters, or all of a formula, which is then a part of it.
  CellRange range;
};
/// What the pointer is on where text stands in its cells. None outside of them.
std::optional<PointedText> pointed_text(const CellMetrics& metrics, vantor::Point point);

/// A button that is held over the screen.
struct SelectionGesture {
  vantor::MouseButton button = vantor::MouseButton::Left;
  PointedText press;
  /// The pane that was shown at the press.
  ActivePaneKey pane;
  /// How the pane's program is told of the click. None for a selection, which every press
  /// becomes once the pointer has moved.
  std::optional<MouseReportContext> report;
  /// What was pressed with Control held, to be opened by the release.
  std::optional<ScreenItem> item;
  /// The file that a pressed path named at the press, if the window knows.
  PressedFile file;
  bool moved = false;
};

/// None where the press does nothing.
std::optional<SelectionGesture> press_on_screen(ScreenViewState& view,
                                                const std::optional<PointedText>& place,
                                                headless::Terminal& terminal,
                                                const vantor::ButtonPress& press,
                                                ActivePaneKey pane);

/// Returns whether the selection has changed.
bool drag_selection_to(SelectionGesture& gesture, ScreenViewState& view,
                       const std::optional<PointedText>& place);

// What a release asks of the window.
struct CopyText {
  std::string text;
};
/// The pane's program is told of the click.
struct SendReport {
  std::string bytes;
};
using ReleaseOutcome = std::variant<std::monostate, CopyText, OpenItem, SendReport>;

/// Ends the gesture. `pane` is the one that is shown now.
ReleaseOutcome finish_selection_gesture(SelectionGesture gesture, ScreenViewState& view,
                                        const std::optional<PointedText>& place,
                                        headless::Terminal& terminal,
                                        const vantor::ButtonRelease& release,
                                        const ActivePaneKey& pane);

}  // namespace corvel
