// What a terminal is made with.
#pragma once
#include <optional>
#include <string>

#include "parvex/handler.h"

namespace brindle_terminal {

/// Which way programs may use the clipboard (OSC 52).
enum class Osc52 : uint8_t { Off, CopyOnly, PasteOnly, CopyAndPaste };

struct Config {
  /// Lines that the primary screen keeps above it.
  int history = 10000;
  /// Characters that end a word when a word is selected.
  std::string semantic_escape_chars = ",│`|:\"' ()[]{}<>\t";
  parvex::CursorStyle default_cursor_style;
  std::optional<parvex::CursorStyle> vi_mode_cursor_style;
  bool kitty_keyboard = false;
  Osc52 osc52 = Osc52::CopyOnly;
};

}  // namespace brindle_terminal
