// Turns a terminal's state back into output: fed to a fresh terminal of the same
// size, it gives the same screen, modes and cursor, and the program's next bytes
// go on from there.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "brindle_terminal/term.h"
#include "ondrel_vt/shadow.h"
#include "parvex/processor.h"

namespace ondrel_vt {

/// What could not be carried over.
enum class ScreenNote : uint8_t {
  /// A terminal without a title, after one with a title: there is an empty one now.
  NoTitle,
  /// A cursor shape that has no sequence.
  CursorShape,
  /// The cursor's line, outside of the scroll region in origin mode.
  CursorLine,
  /// The last character, which a program can ask to be repeated.
  LastCharacter,
  /// The start of an 8-bit control sequence.
  UnfinishedControl,
};

struct SerializedScreen {
  std::string bytes;
  std::vector<ScreenNote> notes;
  /// Rows of the history, above those of the screen.
  int history_rows = 0;
  int cursor_column = 0;
  /// All rows, the history's included.
  int rows = 0;
};

/// Writes the screen with the newest rows of its history, at most `history_limit`, also while
/// the alternate screen is shown. None while a synchronized update withholds output: try again
/// when it is over.
std::optional<SerializedScreen> serialize_screen(const brindle_terminal::Term& term,
                                                 const parvex::Processor& processor,
                                                 const Shadow& shadow, int history_limit);

}  // namespace ondrel_vt
