/*
 * Translates between the terminal's cells, where a block's source was printed, and the pixels
 * where its items are drawn. Byte offsets in the block's text link the two: the constructor notes
 * which bytes each row holds, cell_of and byte_of convert between cells and bytes, and the items'
 * ranges lead from bytes to pixels. For the pointer and for selections, items are first grouped
 * into drawn lines, which needn't match the terminal's rows. The block is kept by the caller and
 * has to outlive the lines taken from it.
 */
#include "corvel/formulas/seen_text.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <string_view>

#include "base/unicode/graphemes.h"
#include "base/utf8.h"
#include "math/typesetter.h"

namespace corvel {

SeenText::SeenText(const MathBlock& block, const MathSnapshot& snapshot)
    : block_(block),
      first_row_(static_cast<int>(block.first_row) - static_cast<int>(snapshot.view_row)),
      last_column_(static_cast<int>(static_cast<float>(snapshot.width_px) / snapshot.cell_width) -
                   1) {
  // Rows "ab" (wrapped), "cd" and "ef" get the ranges 0 to 2, 2 to 4 and 5 to 7: a wrapped row has
  // no newline behind it, and a newline lies in no range.
  size_t start = 0;
  for (size_t row = block.first_row; row < block.end_row; ++row) {
    const MathRow& content = snapshot.rows[row];
    rows_.push_back({start, start + content.text.size()});
    start = rows_.back().end + (content.wrapped ? 0 : 1);
  }
}

// ---- Cells ----

size_t SeenText::row_of(size_t byte) const {
  // Finds the last row that starts at or before the byte. A newline thus counts to the row it
  // ends, and the byte at a wrap to the row below.
  const auto next = std::ranges::upper_bound(rows_, byte, {}, &ByteRange::start);
  return static_cast<size_t>(next - rows_.begin()) - 1;
}

ScreenCellPlace SeenText::cell_of(size_t byte) const {
  const size_t row = row_of(byte);
  const size_t start = rows_[row].start;
  return {first_row_ + static_cast<int>(row),
          width_of(std::string_view(block_.text).substr(start, byte - start))};
}

size_t SeenText::byte_of(ScreenCellPlace cell) const {
  const int row = cell.row - first_row_;
  if (row < 0) return 0;
  if (row >= std::ssize(rows_)) return block_.text.size();
  auto [at, end] = rows_[static_cast<size_t>(row)];
  // Stops at the character that covers the column. If a wide one fills columns 0 and 1, both give
  // its first byte, and column 2 gives the next character. A column behind the text gives the
  // row's end.
  for (int column = 0; at < end;) {
    const size_t length = base::decode_char(std::string_view(block_.text).substr(at)).length;
    column += width_of(std::string_view(block_.text).substr(at, length));
    if (column > cell.column) break;
    at += length;
  }
  return at;
}

std::vector<SeenText::Piece> SeenText::pieces(int row, ColumnRange columns) const {
  std::vector<Piece> pieces;
  const std::string_view text = block_.text;
  const ByteRange wanted = bytes_in({{row, columns.first}, {row, columns.end}});
  for (const FlowItem& item : block_.items) {
    const size_t start = std::max(wanted.start, item.range.start);
    const size_t end = std::min(wanted.end, item.range.end);
    if (item.formula || start >= end) continue;
    const int first = columns.first + width_of(text.substr(wanted.start, start - wanted.start));
    pieces.push_back({{first, first + width_of(text.substr(start, end - start))},
                      {item.x + x_of(item, start - item.range.start), item.y + item.height}});
  }
  return pieces;
}

std::optional<vantor::DevicePoint> SeenText::caret_at(ScreenCellPlace cell) const {
  const size_t byte = byte_of(cell);
  const auto next = std::ranges::upper_bound(block_.items, byte, {},
                                             [](const FlowItem& item) { return item.range.start; });
  // The byte just behind an item still counts to it, so that a caret can stand after its last
  // character. Further on there is no place for one.
  if (next == block_.items.begin() || std::prev(next)->range.end < byte) return std::nullopt;
  const FlowItem& item = *std::prev(next);
  return vantor::DevicePoint{item.x + x_of(item, byte - item.range.start), item.baseline};
}

// ---- Lines ----

struct SeenText::Line {
  std::span<const FlowItem> items;
  int top = 0;
  int bottom = 0;
};

std::vector<SeenText::Line> SeenText::lines() const {
  std::vector<Line> lines;
  for (auto first = block_.items.begin(); first != block_.items.end();) {
    const auto end = std::find_if(first, block_.items.end(),
                                  [&](auto& item) { return item.baseline != first->baseline; });
    // Starts inside out, with top at the lower edge, so that the first item sets both. Starting
    // from its real edges would keep a margin that the loop means to leave out.
    Line line{.items = {first, end}, .top = first->y + first->height, .bottom = first->y};
    for (const FlowItem& item : line.items) {
      // The picture's margin may reach into the rows around.
      const bool is_in_text = item.formula && !item.formula->key.is_display;
      const int margin = is_in_text ? math::FormulaPicture::margin : 0;
      line.top = std::min(line.top, item.y + margin);
      line.bottom = std::max(line.bottom, item.y + item.height - margin);
    }
    lines.push_back(line);
    first = end;
  }
  return lines;
}

// The range follows the pointer to the nearest place in the text, and the character is set only if
// the pointer is on an item of text. Where nothing sets the cell, it keeps its former value.
void SeenText::point_at(int x, int y, PointedText& pointed) const {
  auto mark_from = [&](ByteRange bytes) {
    pointed.range = {cell_of(bytes.start), cell_of(bytes.end)};
  };
  auto tell_program = [&](size_t byte) {
    // The byte at the end of a full row has the column behind the last one, hence the limit. Rows
    // above the view have no cell to tell.
    const ScreenCellPlace cell = cell_of(byte);
    if (cell.row >= 0) pointed.cell = {cell.row, std::min(cell.column, last_column_)};
  };
  pointed.character.reset();
  const std::vector<Line> lines = this->lines();
  const auto line = std::ranges::find_if(lines, [&](const Line& line) { return y < line.bottom; });
  if (line == lines.end()) {
    // Formulas need fewer rows than their source: what is left of its rows lies behind the text.
    // Then come blank ones, as the terminal has them.
    const size_t end = block_.items.back().range.end;
    // A range that already starts at the text's end or in the blank rows behind it stays as it is.
    if (pointed.range.start < cell_of(end)) mark_from({end, end});
    return;
  }
  const size_t line_start = line->items.front().range.start;
  if (y < line->top) return mark_from({line_start, line_start});

  // The distance is 0 on an item. For one at 100 that is 50 wide, x = 97 gives 3, 149 gives 0 and
  // 150 gives 1. The first item wins a tie.
  const FlowItem& item = *std::ranges::min_element(line->items, {}, [&](const FlowItem& item) {
    return std::max({item.x - x, x - item.x - item.width + 1, 0});
  });
  const int dx = x - item.x;
  const bool is_on_it = dx >= 0 && dx < item.width;
  if (item.formula && is_on_it) {
    mark_from(item.range);
    return tell_program(item.range.start);
  }
  const size_t nearest = byte_at(item, dx);
  mark_from({item.range.start + nearest, item.range.start + nearest});
  // The text that is behind it in the cells is seen further to the left.
  if (dx >= item.width && &item == &line->items.back()) tell_program(item.range.end);
  if (!is_on_it) return;
  // The nearest place may be the far side of the character that is pointed at. If that one reaches
  // from 20 to 30, a pointer at 27 gets the place at 30 and has to go back by one grapheme; at 22
  // it gets 20, which is right.
  const bool is_before = x_of(item, nearest) > dx;
  pointed.cell = cell_of(item.range.start +
                         (is_before ? base::previous_grapheme(item.text, nearest) : nearest));
  pointed.character = pointed.cell;
}

std::vector<vantor::DeviceBounds> SeenText::boxes(const CellRange& cells,
                                                  vantor::DeviceSize size) const {
  const ByteRange marked = bytes_in(cells);
  // Rows are compared because bytes can't tell: byte_of gives 0 for any cell above the block, just
  // as for its first one.
  const bool begins_above = cells.start.row < first_row_;
  const bool goes_on_below = cells.end.row >= first_row_ + std::ssize(rows_);
  std::vector<vantor::DeviceBounds> boxes;
  int line_above = 0;  // its lower edge
  for (const Line& line : lines()) {
    int left = size.width;
    int right = 0;
    for (const FlowItem& item : line.items) {
      const size_t start = std::max(marked.start, item.range.start);
      const size_t end = std::min(marked.end, item.range.end);
      if (start >= end) continue;
      left = std::min(left, item.x + x_of(item, start - item.range.start));
      right = std::max(right, item.x + x_of(item, end - item.range.start));
    }
    // Lines may overlap, so a box starts no higher than where the line above ends.
    const int top = std::max(line.top, line_above);
    if (left < right) {
      // A selection that goes on in the lines around reaches to the edge, and marks what lies
      // between the lines.
      if (begins_above || marked.start < line.items.front().range.start) {
        left = 0;
        // If the line above ends at 40 and this one starts at 46, this box fills the 6 pixels
        // between them over the whole width.
        if (top > line_above) boxes.push_back({{0, line_above}, {size.width, top - line_above}});
      }
      if (goes_on_below || marked.end > line.items.back().range.end) right = size.width;
      boxes.push_back({{left, top}, {right - left, line.bottom - top}});
    }
    line_above = line.bottom;
  }
  // The last box grows down to the view's lower edge: from 46 in a view 300 high, it becomes 254
  // high.
  if (goes_on_below && !boxes.empty())
    boxes.back().size.height = std::max(line_above, size.height) - boxes.back().origin.y;
  return boxes;
}

}  // namespace corvel
