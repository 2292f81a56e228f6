#include "corvel/reader/columns.h"

#include <algorithm>
#include <limits>

#include "base/control_chars.h"
#include "base/unicode/graphemes.h"
#include "base/utf8.h"
#include "brindle_terminal/char_width.h"

namespace corvel {

namespace {

constexpr int unknown = -1;

/// The width of a character that most texts are made of; `unknown` for others. Such a character is
/// one by itself, unless one of unknown width follows, which may join it.
int plain_width(char32_t code) {
  if (code >= 0x20 && code < 0x7F) return 1;
  if (code == '\t') return tab_columns;
  // Pictures stand for these two.
  if (code == '\r' || code == 0x1B) return 1;
  if (base::is_control(code)) return 0;
  if (code < 0x300) return code == 0xAD ? unknown : 1;
  // Greek and Cyrillic, without the marks between their letters.
  if (code >= 0x370 && code < 0x530) return code < 0x483 || code > 0x489 ? 1 : unknown;
  // Punctuation and signs, up to the marks that go around others; arrows, lines and shapes.
  if ((code >= 0x2010 && code < 0x2028) || (code >= 0x2030 && code < 0x205F) ||
      (code >= 0x20A0 && code < 0x20C0) || (code >= 0x2100 && code < 0x2C00))
    return brindle_terminal::char_width(code);
  // Chinese, Japanese and Korean.
  if (code >= 0x4E00 && code < 0xA000) return 2;
  if (code >= 0x3041 && code < 0x3097) return 2;
  if (code >= 0x30A1 && code < 0x30FB) return 2;
  return code >= 0xAC00 && code < 0xD7A4 ? 2 : unknown;
}

struct Character {
  char32_t code = 0;
  size_t length = 0;
};
/// Decodes a character of valid UTF-8, a frequent one without a call.
Character character_at(std::string_view text, size_t offset) {
  auto first = static_cast<unsigned char>(text[offset]);
  if (first < 0x80) return {first, 1};
  if (first < 0xE0 && offset + 1 < text.size())
    return {char32_t{first & 0x1Fu} << 6 | (text[offset + 1] & 0x3Fu), 2};
  base::DecodedChar decoded = base::decode_char(text.substr(offset));
  return {decoded.code, decoded.length};
}

int cluster_width(std::string_view cluster) {
  int width = 0;
  for (size_t at = 0; at < cluster.size();) {
    Character next = character_at(cluster, at);
    width = std::max(width, brindle_terminal::char_width(next.code));
    at += next.length;
  }
  return width;
}

}  // namespace

RowEnd column_to_byte(std::string_view text, size_t columns) {
  text = base::cut_utf8(text, longest_row);
  RowEnd row;
  while (row.bytes < text.size()) {
    Character next = character_at(text, row.bytes);
    size_t end = row.bytes + next.length;
    int width = plain_width(next.code);
    bool stands_alone = width != unknown && (end == text.size() ||
                                             plain_width(character_at(text, end).code) != unknown);
    if (!stands_alone) {
      end = row.bytes + base::next_grapheme(text.substr(row.bytes), 0);
      width = cluster_width(text.substr(row.bytes, end - row.bytes));
    }
    const size_t column = row.columns + static_cast<size_t>(width);
    if (row.bytes > 0 && column > columns) break;
    row = {end, column};
  }
  return row;
}

RowEnd row_of_words(std::string_view text, size_t columns) {
  constexpr std::string_view blanks = " \t";
  const RowEnd full = column_to_byte(text, columns);
  if (full.bytes == text.size()) return full;
  const size_t blank = text.substr(0, std::min(full.bytes + 1, longest_row)).find_last_of(blanks);
  if (blank == text.npos || blank == 0) return full;
  const std::string_view rest = text.substr(blank + 1);
  const size_t next = column_to_byte(rest, columns).bytes;
  const bool fits =
      next == rest.size() || rest.substr(0, next + 1).find_first_of(blanks) != text.npos;
  return fits ? RowEnd{blank + 1, full.columns} : full;
}

size_t text_columns(std::string_view text) {
  size_t columns = 0;
  while (!text.empty()) {
    const RowEnd row = column_to_byte(text, std::numeric_limits<size_t>::max());
    columns += row.columns;
    text.remove_prefix(row.bytes);
  }
  return columns;
}

}  // namespace corvel
