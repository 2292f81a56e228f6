// What formulas need of a terminal besides the copy of its screen: the lines around the view, where
// one may begin or end. Read under the lock under which the screen is copied:
//
//   auto terminal = pane.terminal().lock();
//   bool changed = view.sync(*terminal);
//   changed |= lines.read(*terminal, changed);
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "corvel/formulas/code_fence.h"
#include "headless/terminal/export_screen.h"
#include "headless/terminal/terminal.h"

namespace corvel {

/// A formula that is partly in view is looked for so far outside of it.
inline constexpr int lines_around_view = 32;

class LinesAround {
 public:
  /// `changed`: the screen is another than before. Returns whether its formulas may be: they may
  /// have waited for a line below the view.
  bool read(const headless::TerminalState& terminal, bool changed);

  /// Whether a sign like "$$" or "\(" is near enough.
  bool may_have_math() const { return may_have_math_; }
  bool has_mouse_mode() const { return has_mouse_mode_; }
  bool has_alternate_screen() const { return has_alternate_screen_; }

  const std::vector<headless::ScreenRow>& above() const { return above_; }
  const std::vector<headless::ScreenRow>& below() const { return below_; }

  // Lines count from the first one above.

  /// The number that the first one keeps wherever it's scrolled to.
  uint64_t first_line() const { return *view_line_ - above_.size(); }
  /// The code block that the first one begins in. Not known of an alternate screen.
  const CodeFence& fence() const { return fence_; }
  /// Whether somebody types a command there, or did, as far as the shell tells.
  bool is_command(size_t line) const { return is_command_[first_ + line]; }

 private:
  void note_commands(const brindle_terminal::Grid& grid);
  void follow_code(const brindle_terminal::Term& term);
  void read_lines(const headless::TerminalState& terminal);

  /// `TerminalState::changes()` when the terminal was read.
  uint64_t changes_ = 0;
  /// The line with which the view began then, counted from the terminal's very first one.
  std::optional<uint64_t> view_line_;

  bool may_have_math_ = false;
  bool has_mouse_mode_ = false;
  bool has_alternate_screen_ = false;

  std::vector<headless::ScreenRow> above_;
  std::vector<headless::ScreenRow> below_;
  std::vector<headless::ScreenRow> below_before_;
  /// So many lines of the history lie above the first one.
  size_t first_ = 0;
  CodeFence fence_;

  /// Whether somebody types a command there, or did, for each line of the history and the screen.
  std::vector<uint8_t> is_command_;
  /// Whether the shell says where output begins.
  bool tells_output_ = false;

  /// The code block that each line of the history begins in, and the first one of the screen: what
  /// the oldest one stands in may have begun in a line that is gone.
  std::vector<CodeFence> fences_;
  uint64_t oldest_line_ = 0;
  headless::Terminal::Size size_;
};

}  // namespace corvel
