// The lines that a program has printed, put together from the rows that they were broken into,
// and the way back from their text to the cells.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "corvel/screen/screen_item.h"
#include "corvel/screen/web_link.h"
#include "headless/terminal/screen_content.h"

namespace corvel {

/// The cells of one character.
struct CellSpan {
  /// The link that the program has put on it; null for none.
  const brindle_terminal::Hyperlink* hyperlink = nullptr;
  uint32_t offset = 0;  // where the line's text has it
  uint16_t row = 0;
  uint16_t first = 0;  // columns, without `end`
  uint16_t end = 0;
  /// It can be seen.
  bool has_text = false;

  bool is_plain() const { return has_text && !hyperlink; }
};

/// Valid as long as the rows that it was read from.
struct LogicalLine {
  /// A character that can't be seen is a NUL here, so that no word goes on across it.
  std::string text;
  std::vector<CellSpan> spans;
  /// The line goes on below the screen.
  bool is_cut = false;
  /// The first row after it.
  int next_row = 0;

  /// The character whose text begins at the offset, or the next one.
  size_t span_at(size_t offset) const;
  /// The characters that make up exactly this text; none where one of them is hidden, or belongs
  /// to a hyperlink.
  std::optional<std::span<const CellSpan>> plain_spans(TextRange range) const;
};

/// Reads the line that begins in a row. Uses the memory that `line` has.
void read_logical_line(std::span<const headless::ScreenRow> rows, int first_row, LogicalLine& line);

/// Appends the columns of what can be seen: one range for each run of cells in a row.
void add_ranges(std::span<const CellSpan> spans, LinkRanges& ranges);

}  // namespace corvel
