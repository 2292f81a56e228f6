// A pane's terminal as the brain keeps it: to answer what programs ask of their
// terminal, and to show the screen to a client that comes later.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "brindle_terminal/term.h"
#include "headless/session/pane_reports.h"
#include "ondrel_vt/shadow.h"
#include "parvex/processor.h"
#include "platform/os/pseudo_terminal.h"

namespace corvel {
struct WindowPalette;
}

namespace brain {

/// In pixels.
struct CellSize {
  int width = 8;
  int height = 16;
};

class Screen : private brindle_terminal::TermListener {
 public:
  explicit Screen(platform::TerminalSize size);

  /// Has the program reported its state in it?
  bool feed(std::string_view output);
  /// Changes nothing and returns false for a size that no terminal has.
  bool resize(platform::TerminalSize size, CellSize cell);
  platform::TerminalSize size() const { return {term_.columns(), term_.lines()}; }

  /// What the program must be told since the last call, as if somebody had typed it.
  std::string take_answers() { return std::exchange(answers_, {}); }

  bool takes_bracketed_paste() const;
  /// Empty without one.
  std::string_view window_title() const {
    return term_.title() ? *term_.title() : std::string_view();
  }
  /// What the program last reported of itself.
  const std::optional<headless::ProgramStatus>& status() const { return status_; }

  /// An escape stream that draws the screen, with as many lines of history as asked
  /// for and as fit into a message.
  struct Drawing {
    std::string bytes;
    int history = 0;
  };
  Drawing draw(int history) const;

 private:
  void pty_write(std::string_view text) override { answers_ += text; }
  void color_request(int index, std::function<std::string(parvex::Rgb)> reply) override;
  void text_area_size_request(
      std::function<std::string(brindle_terminal::TextAreaSize)> reply) override;
  parvex::Rgb window_color(int index);

  brindle_terminal::Term term_;
  parvex::Processor parser_;
  ondrel_vt::Shadow shadow_;
  CellSize cell_;
  std::string answers_;
  /// Read for the first question in a piece of output.
  const corvel::WindowPalette* window_ = nullptr;
  std::optional<headless::ProgramStatus> status_;
};

}  // namespace brain
