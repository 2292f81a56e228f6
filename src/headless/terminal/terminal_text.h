// A terminal's rows as plain text, for those who follow what a pane prints.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "headless/terminal/screen_content.h"
#include "headless/terminal/terminal.h"

namespace headless {

/// A row's text without the white space at its end. The row is one of the screen, wherever the view
/// is, or a negative one of the history.
std::string row_text(const brindle_terminal::Term& term, int row);

struct ChangedRow {
  uint16_t row = 0;
  std::string text;
  friend bool operator==(const ChangedRow&, const ChangedRow&) = default;
};

/// The screen's rows that changed since the last call.
std::vector<ChangedRow> take_changed_rows(TerminalState& state);

/// The terminal's line origin, if the content still shows what the terminal does.
std::optional<uint64_t> history_cache_valid(const TerminalState& state,
                                            const ScreenContent& content);

/// A control or format character, or another that leaves no trace on the screen.
bool is_invisible_char(char32_t character);
/// A character that is seen, and stands for itself.
bool is_plain_char(char32_t character);
/// A line with more characters is no plain text.
inline constexpr size_t most_plain_characters = 4096;

}  // namespace headless
