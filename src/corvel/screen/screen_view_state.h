// What a window keeps of the pane that it shows: the copy of its screen, the rows that are
// built from it, the selection and the caret. Shared by the window's handlers and by the
// canvas that paints it; main thread only.
//
//   if (view.sync(*terminal.lock())) ...draw again
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "corvel/screen/caret.h"
#include "corvel/screen/screen_links.h"
#include "corvel/screen/screen_rows.h"
#include "corvel/screen/selection.h"
#include "corvel/screen/shape_tiles.h"
#include "headless/terminal/export_screen.h"

namespace corvel {

struct ScreenViewState {
  headless::ScreenContent content;
  ScreenRows rows;
  ShapeTiles shape_tiles;
  CaretMotion caret;

  std::optional<ScreenSelection> selection;
  /// A button is held that makes the selection.
  bool selecting = false;

  /// What can be opened, and which of it the pointer is on.
  ScreenLinks links;
  std::optional<LinkRanges> hovered_link;

  /// Takes over what has changed since the last time. The selection ends where its text
  /// has changed or moved. False when there is nothing to draw again.
  bool sync(headless::TerminalState& terminal);

  /// Lines between what is seen and the terminal's live end.
  int scrollback() const { return identity_ ? identity_->display_offset : 0; }
  /// Rows that may lie above what is seen, or below it. None where the terminal doesn't have them.
  std::vector<headless::ScreenRow> rows_around(const headless::TerminalState& terminal, int first,
                                               int end) const;

  /// Returns whether there was one.
  bool clear_selection();
  /// Marks what can be opened under the pointer. Returns whether it's another item than before.
  bool hover(std::optional<ScreenCellPlace> cell);
  bool clear_hover() { return hover({}); }
  /// The pane is put aside: all but its content goes.
  void reset();

 private:
  /// What a terminal shows: which of its two screens, and which part of that.
  struct Identity {
    uint64_t line_origin = 0;
    bool alternate_screen = false;
    int display_offset = 0;
    friend bool operator==(const Identity&, const Identity&) = default;
  };
  std::optional<Identity> identity_;
};

}  // namespace corvel
