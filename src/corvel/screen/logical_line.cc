/*
 * Joins screen rows that wrap into one text, with a span for each character that leads back to its
 * cells. read_logical_line appends row after row until one doesn't wrap. A range found in the text
 * then goes through plain_spans to get its cells, and through add_ranges to become columns on the
 * screen. Spans borrow their hyperlinks from the rows, so the rows must outlive them.
 */
#include "corvel/screen/logical_line.h"

#include <algorithm>

#include "base/utf8.h"

namespace corvel {

using brindle_terminal::Flags;
using headless::ScreenCell;
using headless::ScreenRow;

static void append_row(const ScreenRow& row, uint16_t index, LogicalLine& line) {
  const auto columns = static_cast<uint16_t>(row.cells.size());
  const size_t first = line.spans.size();
  // Room is made for one span per column, the most that a row can need, and cut back at the end.
  // Nothing resizes the vector in between, so `span` stays valid.
  line.spans.resize(first + columns);
  CellSpan* span = line.spans.data() + first;
  for (uint16_t column = 0; column < columns; ++column) {
    const ScreenCell& cell = row.cells[column];
    if (cell.is_spacer()) continue;
    // A wide character takes two columns only if its spacer really follows: at column 4 it covers
    // 4 to 6, without `end`. In the last column it gets one.
    bool is_wide = any(cell.flags & Flags::Wide) && column + 1 < columns &&
                   any(row.cells[column + 1].flags & Flags::WideSpacer);
    bool has_text = cell.character != 0 && !any(cell.flags & Flags::Hidden);
    *span = {.offset = static_cast<uint32_t>(line.text.size()),
             .row = index,
             .first = column,
             .end = static_cast<uint16_t>(column + 1 + is_wide),
             .has_text = has_text};
    if (!has_text) {
      line.text += '\0';
    } else if (cell.character < 0x80) {
      line.text += static_cast<char>(cell.character);
    } else {
      base::append_char(line.text, cell.character);
    }
    // `extra` counts from 1, as 0 means none. Zero-width marks join the text of their cell without
    // a span of their own, so the next offset lies beyond them.
    if (cell.extra != 0) {
      const headless::ScreenExtra& extra = row.extras[cell.extra - 1];
      span->hyperlink = extra.hyperlink.get();
      if (has_text) {
        for (char32_t mark : extra.zero_width) base::append_char(line.text, mark);
      }
    }
    ++span;
  }
  line.spans.resize(static_cast<size_t>(span - line.spans.data()));
}

void read_logical_line(std::span<const ScreenRow> rows, int first_row, LogicalLine& line) {
  line.text.clear();
  line.spans.clear();
  // Set so that the loop starts. It stays true when the rows run out while the last one still
  // wraps, or when there was no row to read.
  line.is_cut = true;
  int row = first_row;
  for (; line.is_cut && row < std::ssize(rows); ++row) {
    append_row(rows[row], static_cast<uint16_t>(row), line);
    line.is_cut = rows[row].wraps;
  }
  line.next_row = row;
}

size_t LogicalLine::span_at(size_t offset) const {
  // Offsets rise strictly, since each span adds at least one byte. In "aéb" they are 0, 1 and 3,
  // so offset 2, inside the "é", finds the "b".
  auto found = std::ranges::lower_bound(spans, offset, {}, &CellSpan::offset);
  return static_cast<size_t>(found - spans.begin());
}

std::optional<std::span<const CellSpan>> LogicalLine::plain_spans(TextRange range) const {
  size_t first = span_at(range.start), last = span_at(range.end);
  // Both ends must fall between characters. In "aéb" the range 1 to 3 gives the "é", but 2 to 3
  // begins inside it and gives none. The end of the text has no span and is compared with the
  // size.
  bool begins = first < spans.size() && spans[first].offset == range.start;
  bool ends = last < spans.size() ? spans[last].offset == range.end : text.size() == range.end;
  std::span<const CellSpan> found(spans.data() + first, last - first);
  if (!begins || !ends || !std::ranges::all_of(found, &CellSpan::is_plain)) return std::nullopt;
  return found;
}

void add_ranges(std::span<const CellSpan> spans, LinkRanges& ranges) {
  // Only ranges added by this call are extended, not those that were there before. Cells 3 to 4
  // and 4 to 5 become 3 to 5. A hidden cell or a new row starts another range.
  const size_t start = ranges.size();
  for (const CellSpan& span : spans) {
    if (!span.has_text) continue;
    if (ranges.size() > start && ranges.back().row == span.row && ranges.back().end == span.first) {
      ranges.back().end = span.end;
    } else {
      ranges.push_back({span.row, span.first, span.end});
    }
  }
}

}  // namespace corvel
