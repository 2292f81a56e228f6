// Where the rows of a text begin: one for each line, or several for a long one.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>
#include <vector>

namespace corvel {

/// Places in a text, the end not among them.
struct Range {
  size_t start = 0;
  size_t end = 0;

  bool is_empty() const { return start >= end; }
  size_t size() const { return end - start; }
  bool contains(size_t place) const { return place >= start && place < end; }
  friend bool operator==(const Range&, const Range&) = default;
};

struct Row {
  /// Without the line feed.
  Range text;
  /// From 1.
  uint32_t line = 1;
  /// The row goes on with the line of the row before.
  bool is_continuation = false;
  /// The row is program code, within a text that isn't.
  bool is_code = false;
  friend bool operator==(const Row&, const Row&) = default;
};

/// What a line needs in a text whose lines aren't all the same.
struct LineForm {
  std::optional<size_t> wrap_columns;
  /// Columns that something takes before its first row.
  size_t indent = 0;
  bool is_code = false;
  /// People read it: words aren't cut.
  bool is_prose = false;
  /// So many rows show it whole, and are so wide. 0: it is cut as usual.
  size_t whole_rows = 0;
  size_t whole_columns = 0;
};

struct RowOptions {
  /// None: lines stay in one row, as long as they can.
  std::optional<size_t> wrap_columns;
  /// The text is only the beginning of a longer one.
  bool is_truncated = false;
  /// Lines between "```" are code.
  bool has_fences = false;
  /// What each line needs, in place of `wrap_columns` and `has_fences`. Asked in the order of the
  /// lines.
  std::function<LineForm(Range line)> form_of_line;
};

/// Never changes. `text` must outlive it.
class RowTable {
 public:
  RowTable(std::string_view text, const RowOptions& options);

  size_t size() const { return rows_.size(); }
  size_t widest() const { return widest_; }
  uint32_t line_count() const { return line_of(rows_.back()); }
  /// An index behind the last row gives an empty one.
  Row row(size_t index) const;
  /// The row that shows a place.
  size_t row_at(size_t offset) const;
  /// The first row of a line.
  std::optional<size_t> row_of_line(uint64_t line) const;

 private:
  static constexpr uint32_t code_flag = 1u << 31;
  struct Start {
    uint32_t offset;
    /// The number of the line, with `code_flag` where the row is code.
    uint32_t line;
  };
  static uint32_t line_of(const Start& row) { return row.line & ~code_flag; }

  std::string_view text_;
  std::vector<Start> rows_;
  size_t widest_ = 0;
};

}  // namespace corvel
