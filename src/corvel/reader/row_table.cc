/*
 * Splits a text into lines and lines into rows that fit a width, then finds rows by offset or by
 * line. The constructor does all the splitting and keeps only a start offset and a line number for
 * each row; where a row ends follows from the start of the next. Neither number ever falls from
 * row to row, and the binary searches depend on that.
 */
#include "corvel/reader/row_table.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "base/trim.h"
#include "corvel/reader/columns.h"

namespace corvel {

namespace {

/// Follows the fences of a Markdown source from line to line.
class Fences {
 public:
  /// Whether the line is code, or a fence around it.
  bool takes(std::string_view line) {
    size_t start = line.find_first_not_of(" \t");
    char mark = start == line.npos ? '\0' : line[start];
    size_t length = 0;
    if (mark == '`' || mark == '~')
      length = std::min(line.find_first_not_of(mark, start), line.size()) - start;
    if (open_length_ == 0) {
      if (length < 3) return false;
      mark_ = mark;
      open_length_ = length;
      return true;
    }
    // Only the same mark, at least as often as in the opening fence and with nothing but blanks
    // behind it, closes the code. The closing line still counts as code.
    if (mark == mark_ && length >= open_length_ && base::is_blank(line.substr(start + length)))
      open_length_ = 0;
    return true;
  }

 private:
  char mark_ = '\0';
  /// How many marks the fence has that is open; 0 outside of code.
  size_t open_length_ = 0;
};

std::string_view without_line_end(std::string_view line) {
  if (line.ends_with('\n')) line.remove_suffix(1);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

}  // namespace

RowTable::RowTable(std::string_view text, const RowOptions& options) : text_(text) {
  rows_.reserve(static_cast<size_t>(std::ranges::count(text, '\n')) + 1);
  size_t widest_columns = 0;
  auto note_width = [&](size_t columns) {
    if (columns <= widest_columns) return;
    widest_columns = columns;
    widest_ = rows_.size() - 1;
  };
  Fences fences;
  uint32_t line = 1;
  auto add_line = [&](size_t start, std::string_view content) {
    LineForm form{.wrap_columns = options.wrap_columns};
    if (options.form_of_line) {
      form = options.form_of_line({start, start + content.size()});
    } else {
      form.is_code = options.has_fences && fences.takes(content);
    }
    // The flag shares a number with the line, so lines have to be compared through `line_of`.
    const Start row{static_cast<uint32_t>(start), line++ | (form.is_code ? code_flag : 0)};
    // These rows share one offset, so all but the last have an empty text, and `row_at` finds the
    // last.
    if (form.whole_rows > 0) {
      rows_.insert(rows_.end(), form.whole_rows, row);
      return note_width(form.whole_columns);
    }
    const size_t wrap = form.wrap_columns.value_or(std::numeric_limits<size_t>::max());
    size_t indent = form.indent;
    do {
      rows_.push_back({static_cast<uint32_t>(start), row.line});
      // Without tabs, no text takes more columns than bytes.
      bool fits = content.size() + indent <= std::min({widest_columns, wrap, longest_row}) &&
                  !content.contains('\t');
      // Leaving without `note_width` is right only because `fits` also demands that the row is no
      // wider than the widest so far.
      if (fits) break;
      // An indent as wide as the row still leaves one column for the text.
      const size_t width = wrap > indent ? wrap - indent : 1;
      RowEnd end = form.is_prose ? row_of_words(content, width) : column_to_byte(content, width);
      note_width(end.columns + std::exchange(indent, 0));
      start += end.bytes;
      content.remove_prefix(end.bytes);
    } while (!content.empty());
  };

  size_t start = 0;
  while (start < text.size()) {
    size_t feed = text.find('\n', start);
    size_t next = feed == text.npos ? text.size() : feed + 1;
    add_line(start, without_line_end(text.substr(start, next - start)));
    start = next;
  }
  // An empty text has one line, and so does what follows a final line feed, unless the text is
  // only a prefix.
  if (text.empty() || (text.ends_with('\n') && !options.is_truncated)) add_line(text.size(), {});
}

Row RowTable::row(size_t index) const {
  if (index >= rows_.size()) return {{text_.size(), text_.size()}, line_count()};
  const Start& row = rows_[index];
  size_t end = index + 1 < rows_.size() ? rows_[index + 1].offset : text_.size();
  std::string_view shown = text_.substr(row.offset, end - row.offset);
  // A row that ends within a line keeps a CR at its end, which is text there and no line end.
  if (shown.ends_with('\n') || end == text_.size()) shown = without_line_end(shown);
  return {.text = {row.offset, row.offset + shown.size()},
          .line = line_of(row),
          .is_continuation = index > 0 && line_of(rows_[index - 1]) == line_of(row),
          .is_code = (row.line & code_flag) != 0};
}

size_t RowTable::row_at(size_t offset) const {
  auto after = std::ranges::upper_bound(rows_, offset, {}, &Start::offset);
  // The row before the first one that starts behind the offset; `max` keeps the index from going
  // below 0.
  return static_cast<size_t>(std::max(after - rows_.begin(), std::ptrdiff_t{1}) - 1);
}

std::optional<size_t> RowTable::row_of_line(uint64_t line) const {
  auto first = std::ranges::lower_bound(rows_, line, {}, line_of);
  if (first == rows_.end() || line_of(*first) != line) return std::nullopt;
  return static_cast<size_t>(first - rows_.begin());
}

}  // namespace corvel
