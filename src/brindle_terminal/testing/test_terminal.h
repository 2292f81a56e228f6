// For tests: a terminal with its parser that can be fed and shown as text.
#pragma once
#include <fmt/format.h>

#include <string>
#include <string_view>
#include <vector>

#include "base/utf8.h"
#include "brindle_terminal/term.h"
#include "parvex/processor.h"

namespace brindle_terminal {

/// Keeps what the terminal tells its owner.
struct RecordingListener : TermListener {
  void title(std::string_view text) override { events.push_back(fmt::format("title {}", text)); }
  void reset_title() override { events.push_back("reset_title"); }
  void bell() override { events.push_back("bell"); }
  void clipboard_store(ClipboardKind kind, std::string text) override {
    events.push_back(fmt::format("store {} {}", static_cast<int>(kind), text));
  }
  void clipboard_load(ClipboardKind, std::function<std::string(std::string_view)> reply) override {
    events.push_back(reply("text"));
  }
  void color_request(int index, std::function<std::string(Rgb)> reply) override {
    events.push_back(fmt::format("{} {}", index, reply({0x12, 0, 0xFF})));
  }
  void pty_write(std::string_view text) override { events.emplace_back(text); }
  void text_area_size_request(std::function<std::string(TextAreaSize)> reply) override {
    events.push_back(reply({80, 24, 8, 16}));
  }

  std::vector<std::string> events;
};

/// The text of a row without the blanks at its end; a "|" before the cell at `cursor`.
inline std::string text_of(const Row& row, int cursor = -1) {
  std::string text;
  size_t length = 0;
  for (int column = 0; column <= row.columns(); ++column) {
    if (column == cursor) length = (text += '|').size();
    if (column == row.columns()) break;
    const Cell& cell = row.cells()[column];
    if (any(cell.flags & (Flags::WideSpacer | Flags::LeadingWideSpacer))) continue;
    base::append_char(text, cell.character);
    for (char32_t c : row.extra(cell).zero_width) base::append_char(text, c);
    if (cell.character != U' ' && cell.character != U'\t') length = text.size();
  }
  return text.substr(0, length);
}

struct TestTerminal {
  explicit TestTerminal(int columns = 6, int lines = 3, int history = 100)
      : term(columns, lines, Config{.history = history, .kitty_keyboard = true}, listener) {}

  TestTerminal& feed(std::string_view bytes) {
    processor.feed(term, bytes);
    return *this;
  }

  /// Lines from `first` on, separated by line feeds; blank lines at the end are left out.
  std::string text_from(int first) const {
    std::string text;
    for (int line = first; line < term.lines(); ++line) {
      if (line > first) text += '\n';
      text += text_of(term.grid().row(line));
    }
    return text.substr(0, text.find_last_not_of('\n') + 1);
  }
  std::string screen() const { return text_from(0); }
  /// The screen with the history above it.
  std::string all_text() const { return text_from(-term.grid().history_size()); }
  Point cursor() const { return term.grid().cursor.point; }

  RecordingListener listener;
  Term term;
  parvex::Processor processor;
};

inline void PrintTo(const Point& point, std::ostream* out) {
  *out << "line " << point.line << ", column " << point.column;
}

}  // namespace brindle_terminal
