/*
 * Shows a file's bytes as a dump that is never stored: each line is worked out from its number
 * when it is asked for. Offsets are places in an imagined text whose lines take 76 characters
 * each, line feed included, while items are indexes of bytes in the file. A narrow layout cuts
 * each line into several rows. row() and row_at() turn between rows and offsets, item_at() and
 * offset_of() between offsets and bytes, so they all depend on the same column constants.
 */
#include "corvel/reader/hex_document.h"

#include <algorithm>
#include <cstdint>
#include <utility>

namespace corvel {

namespace {

// Columns of a line.
constexpr size_t offset_end = 8;
// Ends are exclusive. Sixteen pairs of digits with a blank between them take 16 * 3 - 1 = 47
// columns, from 10 to 57.
constexpr size_t digits_start = 10, digits_end = 57;
constexpr size_t characters_start = 59, characters_end = 75;
constexpr size_t columns = 75;
constexpr size_t line_size = columns + 1;  // with the line feed

constexpr char digits[] = "0123456789ABCDEF";

void write_byte(char* place, uint8_t byte) {
  place[0] = digits[byte >> 4];
  place[1] = digits[byte & 0xF];
}
char shown_character(char byte) {
  return byte >= 0x20 && byte <= 0x7E ? byte : '.';
}

}  // namespace

// The number of lines is rounded up and is at least one, so that an empty file has a row, too. A
// wrap width of 0 becomes 1, and one above 75 becomes 75. With a width of 30, a line has (75 + 29)
// / 30 = 3 parts.
HexDocument::HexDocument(std::shared_ptr<const FileText> file, const DocumentLayout& layout)
    : Document(std::move(file), ViewMode::Hex, layout),
      bytes_(this->file->bytes()),
      lines_(std::max<size_t>((bytes_.size() + bytes_per_line - 1) / bytes_per_line, 1)),
      part_columns_(std::clamp<size_t>(layout.wrap_columns.value_or(columns), 1, columns)),
      parts_(bytes_.empty() ? 1 : (columns + part_columns_ - 1) / part_columns_) {}

std::shared_ptr<const Document> HexDocument::laid_out(const DocumentLayout& layout) const {
  return std::make_shared<HexDocument>(file, layout);
}

// ---- Rows ----

Row HexDocument::row(size_t index) const {
  if (bytes_.empty()) return {};
  const size_t line = std::min(index / parts_, lines_ - 1), part = index % parts_;
  const size_t start = line * line_size;
  return {
      .text = {start + part * part_columns_, start + std::min((part + 1) * part_columns_, columns)},
      .line = static_cast<uint32_t>(line + 1),
      .is_continuation = part > 0};
}

size_t HexDocument::row_at(size_t offset) const {
  // The line feed stands at column 75, behind the last one shown. It counts as column 74 here and
  // so belongs to the last row of its line.
  const size_t column = std::min(offset % line_size, columns - 1);
  return std::min(offset / line_size * parts_ + column / part_columns_, row_count() - 1);
}

std::optional<size_t> HexDocument::row_of_line(uint64_t line) const {
  if (line < 1 || line > lines_) return std::nullopt;
  return (line - 1) * parts_;
}

std::string_view HexDocument::text(Range range, std::string& buffer) const {
  // The range must lie within one line: the whole line is written to the buffer, and the part is
  // cut out of it.
  const size_t line = range.start / line_size;
  std::string_view bytes =
      bytes_.substr(std::min(line * bytes_per_line, bytes_.size()), bytes_per_line);
  buffer.assign(columns, ' ');
  const size_t offset = line * bytes_per_line;
  // The highest digit comes first: i = 0 shifts by 28 bits, i = 7 by none. Offset 32 gives
  // "00000020".
  for (size_t i = 0; i < offset_end; ++i) buffer[i] = digits[offset >> (4 * (7 - i)) & 0xF];
  for (size_t i = 0; i < bytes.size(); ++i) {
    write_byte(&buffer[digits_start + 3 * i], static_cast<uint8_t>(bytes[i]));
    buffer[characters_start + i] = shown_character(bytes[i]);
  }
  return std::string_view(buffer).substr(range.start % line_size, range.size());
}

void HexDocument::add_styles(const Row& row, std::string_view, StyleRuns& runs) const {
  constexpr StyleRun whole_line[] = {
      {0, offset_end, TokenStyle::Comment},
      {digits_start, digits_end, TokenStyle::Number},
      {characters_start, characters_end, TokenStyle::String},
  };
  const size_t first = row.text.start % line_size, end = first + row.text.size();
  for (const StyleRun& run : whole_line) {
    // Cuts each run to the columns of this row. For columns 30 to 60, the digits are left with 30
    // to 57, which become 0 to 27 from the row's start.
    size_t from = std::max<size_t>(run.start, first), to = std::min<size_t>(run.end, end);
    if (from < to)
      runs.push_back(
          {static_cast<uint32_t>(from - first), static_cast<uint32_t>(to - first), run.style});
  }
}

// ---- Bytes ----

std::optional<Item> HexDocument::item_at(size_t offset) const {
  const size_t first = offset / line_size * bytes_per_line, column = offset % line_size;
  std::optional<Item> item;
  // Each byte has three columns, and the third is a blank that belongs to no item: column 12 gives
  // nothing, column 13 gives byte 1 of the line.
  if (column >= digits_start && column < digits_end && (column - digits_start) % 3 < 2) {
    item = {first + (column - digits_start) / 3, Side::Digits};
  } else if (column >= characters_start && column < characters_end) {
    item = {first + column - characters_start, Side::Characters};
  }
  // The last line may have room for more bytes than the file has left.
  if (item && item->index >= bytes_.size()) item.reset();
  return item;
}

// Leads to the first digit of the byte, not to its character: item 17 is at 76 + 10 + 3 = 89,
// where item_at() finds 17 again.
size_t HexDocument::offset_of(size_t item) const {
  return item / bytes_per_line * line_size + digits_start + item % bytes_per_line * 3;
}

std::string HexDocument::copy(Range items, Side side) const {
  std::string_view bytes = bytes_.substr(items.start, items.size());
  std::string text;
  if (side == Side::Characters) {
    text = bytes;
    std::ranges::transform(text, text.begin(), shown_character);
    return text;
  }
  text.assign(bytes.size() * 3, ' ');
  for (size_t i = 0; i < bytes.size(); ++i)
    write_byte(&text[3 * i], static_cast<uint8_t>(bytes[i]));
  // Each byte brought a blank after it, and the last one goes: two bytes give "41 42". An empty
  // selection has none to take away.
  if (!text.empty()) text.pop_back();
  return text;
}

}  // namespace corvel
