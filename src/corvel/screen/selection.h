// What the user has marked on the screen, and the presses and drags that mark it.
//
//   press     gesture = press_on_screen(view, metrics, press, pane, ...)
//   move      if (gesture && drag_selection_to(*gesture, view, metrics, move.position)) draw again
//   release   finish_selection_gesture(*gesture, ...) says what is to be done
//
// The gesture is the window's; everything else that the window does drops it. The terminal
// has a selection of its own (`brindle_terminal/selection.h`), which isn't used here.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <variant>

#include "corvel/backend/active_pane_key.h"
#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/mouse_report.h"
#include "corvel/screen/open_item.h"
#include "headless/terminal/screen_content.h"
#include "vantor/values/input_event.h"

namespace corvel {

struct ScreenViewState;

/// From where the button was pressed to where the pointer has moved. In a block these are
/// cells, both included; else places between cells: column 3 lies before the fourth one.
struct ScreenSelection {
  ScreenCellPlace anchor;
  /// None in a block whose pointer hasn't moved yet.
  std::optional<ScreenCellPlace> head;
  bool is_block = false;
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

/// The selected text as it is to be copied. None when there is none.
std::optional<std::string> selection_text_from_rows(const std::optional<ScreenSelection>& selection,
                                                    std::span<const headless::ScreenRow> rows);

/// A button that is held over the screen.
struct SelectionGesture {
  vantor::MouseButton button = vantor::MouseButton::Left;
  vantor::Point press_point;
  ScreenCellPlace press_cell;
  /// The pane that was shown at the press.
  ActivePaneKey pane;
  /// How the pane's program is told of the click. None for a selection, which every press
  /// becomes once the pointer has moved.
  std::optional<MouseReportContext> report;
  /// What was pressed with Control held, to be opened by the release.
  std::optional<ScreenItem> item;
  /// Where it's a path: the file that it named at the press, if the window knows.
  PressedFile file;
  bool moved = false;
};

/// None where the press does nothing.
std::optional<SelectionGesture> press_on_screen(ScreenViewState& view, const CellMetrics& metrics,
                                                headless::Terminal& terminal,
                                                const vantor::ButtonPress& press,
                                                ActivePaneKey pane);

/// Returns whether the selection has changed.
bool drag_selection_to(SelectionGesture& gesture, ScreenViewState& view, const CellMetrics& metrics,
                       vantor::Point point);

// What a release asks of the window.
struct CopyText {
  std::string text;
};
/// For the pane's program.
struct SendReport {
  std::string bytes;
};
using ReleaseOutcome = std::variant<std::monostate, CopyText, OpenItem, SendReport>;

/// Ends the gesture. `pane` is the one that is shown now.
ReleaseOutcome finish_selection_gesture(SelectionGesture gesture, ScreenViewState& view,
                                        const CellMetrics& metrics, headless::Terminal& terminal,
                                        const vantor::ButtonRelease& release,
                                        const ActivePaneKey& pane);

}  // namespace corvel
