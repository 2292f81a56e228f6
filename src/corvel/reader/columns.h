// How wide text is in a grid of equal cells, as files are shown in.
#pragma once
#include <cstddef>
#include <string_view>

namespace corvel {

inline constexpr size_t tab_columns = 4;
/// No row has more bytes.
inline constexpr size_t longest_row = 512;

struct RowEnd {
  /// Bytes of the text that fit.
  size_t bytes = 0;
  size_t columns = 0;
};
/// How much of a line goes into a row that is so wide: one character at least.
RowEnd column_to_byte(std::string_view text, size_t columns);

/// The same, but a word that fits into the next row isn't cut. Its blank stays in this one, and may
/// stand behind the last column.
RowEnd row_of_words(std::string_view text, size_t columns);

/// How many columns a text takes that has no line feeds.
size_t text_columns(std::string_view text);

}  // namespace corvel
