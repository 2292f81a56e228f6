// What formulas need of a terminal besides the copy of its screen: the lines above the view, where
// one may have begun. Read under the lock under which the screen is copied:
//
//   auto terminal = pane.terminal().lock();
//   bool changed = view.sync(*terminal);
//   history.read(*terminal, view.content, changed, 0);
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "corvel/formulas/code_fence.h"
#include "headless/terminal/export_screen.h"
#include "headless/terminal/terminal.h"

namespace corvel {

class HistoryAbove {
 public:
  /// `changed`: the content is another than before. At least `wanted` lines are read, if there are
  /// so many.
  void read(const headless::TerminalState& terminal, const headless::ScreenContent& content,
            bool changed, size_t wanted);

  /// Which lines of which terminal the view shows.
  struct Context {
    uint64_t terminal = 0;
    uint64_t line_origin = 0;
    int display_offset = 0;
    bool alternate_screen = false;
    friend bool operator==(const Context&, const Context&) = default;
  };
  const Context& context() const { return context_; }
  /// Another number than before: something was read that may differ.
  uint64_t revision() const { return revision_; }
  /// Whether the view has a dollar sign or a backslash.
  bool may_have_math() const;
  bool has_mouse_mode() const { return has_mouse_mode_; }

  /// How many lines lie above the view.
  size_t count() const { return count_; }
  /// The last of them.
  const std::vector<headless::ScreenRow>& lines() const { return lines_; }
  /// Whether somebody types a command there, or did, as far as the shell tells. Lines count from
  /// the oldest one: `count()` is the first of the view.
  bool is_command(size_t line) const { return is_command_[line]; }
  /// The code block that the view begins in.
  const CodeFence& fence() const { return fence_; }

 private:
  void note_signs(const headless::ScreenContent& content);
  void note_commands(const brindle_terminal::Grid& grid);
  void follow_code(const brindle_terminal::Term& term, uint64_t scrolled);

  Context context_;
  uint64_t revision_ = 0;
  /// By row of the view.
  std::vector<uint8_t> has_sign_;
  bool has_mouse_mode_ = false;
  size_t wanted_ = 0;
  size_t count_ = 0;
  std::vector<headless::ScreenRow> lines_;
  std::vector<uint8_t> is_command_;
  /// Whether the shell says where output begins.
  bool tells_output_ = false;
  CodeFence fence_;
};

}  // namespace corvel
