// Copies what a terminal shows for the view that paints it:
//
//   ScreenContent content;
//   if (auto changed = export_screen(*terminal.lock(), content)) ...draw again
//
// Only rows that changed are copied, so it takes microseconds of the terminal's lock.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "headless/terminal/screen_content.h"
#include "headless/terminal/terminal.h"

namespace headless {

/// What an export changed. Valid until the content's next export.
struct ExportResult {
  /// First the rows moved up by so many.
  size_t scrolled = 0;
  /// Then one for each row: 1 where it is another than before. Empty when the content was
  /// a copy of something else, and nothing of it is left.
  std::span<const uint8_t> changed_rows;
};

/// None when there is nothing to draw again. A terminal has one such reader: where several
/// contents take turns, each is written anew every time.
std::optional<ExportResult> export_screen(TerminalState& state, ScreenContent& content);

/// Lines as the screen would show them, from `first` up to but without `end`, as far as there are
/// such. They count from the top of the screen, wherever the view is: the history has negative
/// ones. Uses the memory that `lines` has.
void read_lines(const TerminalState& state, int first, int end, std::vector<ScreenRow>& lines);

/// Was the content the last to be exported, in the colours that are still in force?
bool is_latest_export(const TerminalState& state, const ScreenContent& content);

}  // namespace headless
