#include "corvel/formulas/history_above.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <utility>

#include "corvel/formulas/scanner.h"
#include "headless/terminal/terminal_text.h"
#include "parvex/handler.h"

namespace corvel {

using brindle_terminal::Row;
using brindle_terminal::Term;
using brindle_terminal::TermMode;
using parvex::SemanticMark;

static bool has_sign(const headless::ScreenRow& row) {
  return std::ranges::any_of(row.cells, [](const headless::ScreenCell& cell) {
    return cell.character == U'$' || cell.character == U'\\';
  });
}

void HistoryAbove::note_signs(const headless::ScreenContent& content) {
  const headless::RowChanges& changes = content.row_changes;
  const size_t count = content.rows.size();
  if (changes.all || has_sign_.size() != count) {
    has_sign_.resize(count);
    for (size_t row = 0; row < count; ++row) has_sign_[row] = has_sign(content.rows[row]);
    return;
  }
  std::ranges::rotate(has_sign_, has_sign_.begin() + static_cast<std::ptrdiff_t>(changes.scrolled));
  for (size_t row = 0; row < changes.marks.size(); ++row) {
    if (changes.marks[row]) has_sign_[row] = has_sign(content.rows[row]);
  }
}

bool HistoryAbove::may_have_math() const {
  return std::ranges::any_of(has_sign_, std::identity());
}

/// A command reaches from its prompt to the line at which the shell says that the output begins.
/// Not every shell says so. While a command is typed, the one before it tells, even if it has left
/// the history. That has a thousand lines, and to look at them takes a microsecond.
void HistoryAbove::note_commands(const brindle_terminal::Grid& grid) {
  const int oldest = -grid.history_size();
  const int end = grid.lines() - grid.display_offset();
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
    // Where nothing was printed, the next prompt stands in the same line.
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

/// The lines that scroll by tell whether the view begins in a code block.
void HistoryAbove::follow_code(const Term& term, uint64_t scrolled) {
  constexpr uint64_t most_lines = 1000;
  if (scrolled > most_lines) fence_ = {};
  if (scrolled == 0 || scrolled > most_lines) return;
  const auto count = static_cast<int>(scrolled);
  for (int line = -std::min(count, term.grid().history_size()); line < 0; ++line) {
    const Row& row = term.grid().row(line);
    constexpr int marks = std::to_underlying(SemanticMark::PromptStart) |
                          std::to_underlying(SemanticMark::OutputStart);
    if (row.marker() & marks) fence_ = {};
    auto first = std::ranges::find_if(row.written(),
                                      [](const auto& cell) { return cell.character != U' '; });
    if (first == row.written().end()) continue;
    if (!fence_.is_open() && first->character != U'`' && first->character != U'~') continue;
    const std::string text = headless::row_text(term, line);
    if (is_prompt_in_code(text)) {
      fence_ = {};
    } else {
      fence_.take(text);
    }
  }
}

void HistoryAbove::read(const headless::TerminalState& terminal,
                        const headless::ScreenContent& content, bool changed, size_t wanted) {
  const Term& term = terminal.term();
  const Context context{.terminal = terminal.id(),
                        .line_origin = terminal.line_origin(),
                        .display_offset = term.grid().display_offset(),
                        .alternate_screen = any(term.mode() & TermMode::AlternateScreen)};
  if (!changed && context == context_ && wanted == wanted_) return;
  ++revision_;
  if (context.terminal != context_.terminal) {
    has_sign_.clear();
    fence_ = {};
    tells_output_ = false;
    context_.line_origin = 0;
  }
  note_signs(content);
  note_commands(term.grid());
  if (!context.alternate_screen) follow_code(term, context.line_origin - context_.line_origin);
  context_ = context;
  wanted_ = wanted;
  has_mouse_mode_ = any(term.mode() & TermMode::MouseReports) && !terminal.is_mouse_muted();

  count_ = context.alternate_screen
               ? 0
               : static_cast<size_t>(term.grid().history_size() - context.display_offset);
  if (!may_have_math()) return lines_.clear();
  constexpr size_t least_lines = 17;  // as far as a formula may begin above, and one more
  headless::read_history_lines(
      terminal, count_ - std::min(count_, std::max(wanted + 1, least_lines)), lines_);
}

}  // namespace corvel
