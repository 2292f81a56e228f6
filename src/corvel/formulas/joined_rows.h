// Rows of a snapshot as one text that still knows where they were.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/formulas/math_snapshot.h"

namespace corvel {

/// Bytes of a text, without `end`.
struct ByteRange {
  size_t start = 0;
  size_t end = 0;
  bool is_empty() const { return start >= end; }
  friend bool operator==(const ByteRange&, const ByteRange&) = default;
};

/// Rows of a snapshot, without `end`.
struct RowRange {
  size_t first = 0;
  size_t end = 0;
  bool is_empty() const { return first >= end; }
};

struct JoinedRows {
  JoinedRows(const MathSnapshot& snapshot, RowRange range);

  const MathSnapshot& snapshot;
  const RowRange range;
  /// What the rows say, with a line feed where a line ends.
  std::string text;
  std::vector<TextLook> looks;
  /// The byte with which each row begins, and the one behind the last row.
  std::vector<size_t> starts;

  std::string_view part(ByteRange range) const;
  /// The line around a place, without its line feed.
  ByteRange line_at(size_t offset) const;
  size_t row_of(size_t offset) const;
  size_t start_of(size_t row) const { return starts[row - range.first]; }
  /// How far from the left edge its cell is, in device pixels.
  float x_of(size_t offset) const;
};

}  // namespace corvel
