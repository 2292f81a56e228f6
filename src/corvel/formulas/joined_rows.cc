/*
 * Joins rows into one text, broken only where a row didn't wrap, and leads byte offsets in it back
 * to lines, rows and x positions.
 */
#include "corvel/formulas/joined_rows.h"

#include <algorithm>

namespace corvel {

JoinedRows::JoinedRows(const MathSnapshot& snapshot, RowRange range)
    : snapshot(snapshot), range(range) {
  for (size_t row = range.first; row < range.end; ++row) {
    const MathRow& own = snapshot.rows[row];
    if (row > range.first && !snapshot.rows[row - 1].wrapped) text += '\n';
    const size_t start = text.size();
    starts.push_back(start);
    text += own.text;
    for (const TextLook& look : own.looks) looks.push_back({start + look.end, look.cell});
  }
  // One past the end, so that the end of the text still falls in the last row: "ab" and "cd", not
  // wrapped, give 0, 3, 6.
  starts.push_back(text.size() + 1);
}

std::string_view JoinedRows::part(ByteRange range) const {
  return std::string_view(text).substr(range.start, range.end - range.start);
}

ByteRange JoinedRows::line_at(size_t offset) const {
  // With no break before, npos + 1 wraps to 0.
  const size_t before = offset == 0 ? std::string::npos : text.rfind('\n', offset - 1);
  return {before + 1, std::min(text.find('\n', offset), text.size())};
}

size_t JoinedRows::row_of(size_t offset) const {
  // Where a row wrapped, the offset of the seam belongs to the later row.
  auto next = std::ranges::upper_bound(starts, offset);
  return range.first + static_cast<size_t>(next - starts.begin()) - 1;
}

float JoinedRows::x_of(size_t offset) const {
  return static_cast<float>(width_of(part({start_of(row_of(offset)), offset}))) *
         snapshot.cell_width;
}

}  // namespace corvel
