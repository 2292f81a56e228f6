#include "corvel/formulas/lines_around.h"

#include <algorithm>
#include <span>
#include <string_view>
#include <utility>

#include "corvel/formulas/line_kinds.h"
#include "headless/terminal/terminal_text.h"
#include "parvex/handler.h"

namespace corvel {

using brindle_terminal::Grid;
using brindle_terminal::Row;
using brindle_terminal::Term;
using brindle_terminal::TermMode;
using parvex::SemanticMark;

// ---- Signs of formulas ----

/// A formula begins or ends there: "$$", "\(", "\[" and so on. The next row may have the second
/// half. A prompt's "$" is none: while somebody types, nothing else is to be looked at.
static bool has_sign(const Row& row) {
  constexpr std::u32string_view behind_backslash = U"\\()[]";
  const std::span<const brindle_terminal::Cell> cells = row.written();
  for (size_t at = 0; at < cells.size(); ++at) {
    const char32_t first = cells[at].character;
    if (first != U'$' && first != U'\\') continue;
    const char32_t second = at + 1 < cells.size() ? cells[at + 1].character : first;
    if (first == U'$' ? second == U'$' : behind_backslash.contains(second)) return true;
  }
  return false;
}

/// Whether formulas may be in view, or so near that they soon will be.
static bool has_sign_near_view(const Grid& grid) {
  const int top = -grid.display_offset();
  const int first = std::max(top - lines_around_view, -grid.history_size());
  const int end = std::min(top + grid.lines() + lines_around_view, grid.lines());
  for (int line = first; line < end; ++line) {
    if (has_sign(grid.row(line))) return true;
  }
  return false;
}

// ---- Commands and code ----

/// A command reaches from its prompt to the line at which the shell says that the output begins.
/// Not every shell says so. While a command is typed, the one before it tells, even if it has left
/// the history. That has a thousand lines, and to look at them takes a microsecond.
void LinesAround::note_commands(const Grid& grid) {
  const int oldest = -grid.history_size();
  const int end = grid.lines();
  is_command_.assign(static_cast<size_t>(end - oldest), 0);
  int typed = end;  // the next line of a command whose output hasn't begun
  auto type_until = [&](int line) {
    for (; typed < line; ++typed) is_command_[static_cast<size_t>(typed - oldest)] = 1;
  };
  // None where no prompt is left that begins the command.
  std::optional<bool> has_output;
  std::optional<bool> had_output;
  for (int line = oldest; line < end; ++line) {
    const uint8_t marker = grid.row(line).marker();
    auto has = [marker](SemanticMark mark) { return (marker & std::to_underlying(mark)) != 0; };
    // A command that has printed nothing has the next prompt in the line where its output begins.
    if (has(SemanticMark::OutputStart)) {
      type_until(line);
      typed = end;
      has_output = true;
    }
    if (has(SemanticMark::PromptStart)) {
      if (had_output == true) type_until(line);
      had_output = std::exchange(has_output, false);
      typed = line;
    }
    if (has(SemanticMark::PromptStart) || has(SemanticMark::InputStart))
      is_command_[static_cast<size_t>(line - oldest)] = 1;
  }
  tells_output_ = has_output == true || had_output.value_or(tells_output_);
  if (tells_output_) type_until(end);
}

/// The code block behind a line that begins in `fence`.
static CodeFence fence_behind(const Term& term, int line, CodeFence fence) {
  const Row& row = term.grid().row(line);
  constexpr int marks =
      std::to_underlying(SemanticMark::PromptStart) | std::to_underlying(SemanticMark::OutputStart);
  if (row.marker() & marks) fence = {};
  const bool begins_line =
      line == -term.grid().history_size() || !term.grid().row(line - 1).wraps();
  if (!begins_line) return fence;
  auto first =
      std::ranges::find_if(row.written(), [](const auto& cell) { return cell.character != U' '; });
  if (first == row.written().end()) return fence;
  if (!fence.is_open() && first->character != U'`' && first->character != U'~') return fence;
  const std::string text = headless::row_text(term, line);
  if (is_prompt_in_code(text)) return {};
  fence.take(text);
  return fence;
}

/// Looks at the lines that have scrolled by.
void LinesAround::follow_code(const Term& term) {
  const int history = term.grid().history_size();
  const uint64_t oldest_line = term.grid().passed_lines() - static_cast<uint64_t>(history);
  uint64_t lost = oldest_line - std::exchange(oldest_line_, oldest_line);
  const headless::Terminal::Size size{term.columns(), term.lines()};
  if (std::exchange(size_, size) != size) {
    // All lines were wrapped anew.
    fences_.resize(1);
    lost = 0;
  }
  // What is left of a history that was cleared, or went by unseen, begins in no block.
  const bool was_cleared = lost > 0 && history < term.grid().history_limit();
  if (was_cleared || lost >= fences_.size()) {
    fences_.assign(1, {});
  } else {
    fences_.erase(fences_.begin(), fences_.begin() + static_cast<std::ptrdiff_t>(lost));
  }
  for (int line = static_cast<int>(fences_.size()) - 1 - history; line < 0; ++line)
    fences_.push_back(fence_behind(term, line, fences_.back()));
}

// ---- The lines ----

/// No formula reaches across a blank line: that's where one begins to read, if it isn't too far.
static int first_line_above(const Grid& grid, int top) {
  const int oldest = -grid.history_size();
  const int wanted = std::max(top - lines_around_view, oldest);
  for (int line = wanted; line >= std::max(wanted - lines_around_view, oldest); --line) {
    if (line == oldest || grid.row(line).occupied() == 0) return line;
  }
  // Half a line could have half a piece of code in it, and all that follows would be taken for
  // code.
  for (int line = wanted; line < top; ++line) {
    if (!grid.row(line - 1).wraps()) return line;
  }
  return wanted;
}

void LinesAround::read_lines(const headless::TerminalState& terminal) {
  const Grid& grid = terminal.term().grid();
  const bool is_typed_into = any(terminal.term().mode() & TermMode::ShowCursor);
  const int top = -grid.display_offset();
  const int bottom = top + grid.lines();
  const int first = first_line_above(grid, top);
  const int end = is_typed_into ? grid.cursor.point.line : grid.lines();
  headless::read_lines(terminal, first, top, above_);
  headless::read_lines(terminal, bottom, std::min(bottom + lines_around_view, end), below_);
  first_ = static_cast<size_t>(first + grid.history_size());
  if (!has_alternate_screen_) fence_ = fences_[first_];
}

static bool is_same_row(const headless::ScreenRow& a, const headless::ScreenRow& b) {
  return a.cells == b.cells && a.wraps == b.wraps && a.extras == b.extras;
}

bool LinesAround::read(const headless::TerminalState& terminal, bool changed) {
  const Term& term = terminal.term();
  const Grid& grid = term.grid();
  const uint64_t view_line = grid.passed_lines() - static_cast<uint64_t>(grid.display_offset());
  // Lines below the view may be others while what is seen stays.
  const bool has_moved = std::exchange(view_line_, view_line) != view_line;
  const bool may_be_same = !changed && !has_moved;
  if (may_be_same && (grid.display_offset() == 0 || changes_ == terminal.changes())) return false;
  changes_ = terminal.changes();
  has_alternate_screen_ = any(term.mode() & TermMode::AlternateScreen);
  has_mouse_mode_ = any(term.mode() & TermMode::MouseReports) && !terminal.is_mouse_muted();

  note_commands(grid);
  if (!has_alternate_screen_) follow_code(term);
  const bool had_math = std::exchange(may_have_math_, has_sign_near_view(grid));
  if (!may_have_math_) return had_math;
  below_before_.swap(below_);
  read_lines(terminal);
  return !may_be_same || !had_math || !std::ranges::equal(below_, below_before_, is_same_row);
}

}  // namespace corvel
