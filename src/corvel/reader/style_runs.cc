/*
 * Cuts the runs of a text down to one row. They must be in order and not overlap, as a binary
 * search finds the first that ends behind the row's start.
 */
#include "corvel/reader/style_runs.h"

#include <algorithm>

namespace corvel {

void add_runs_of_row(const StyleRuns& text, Range row, StyleRuns& runs) {
  if (row.is_empty()) return;
  auto run = std::ranges::upper_bound(text, row.start, {}, &StyleRun::end);
  for (; run != text.end() && run->start < row.end; ++run) {
    // A run 8..15 in a row 10..20 becomes 0..5.
    size_t start = std::max<size_t>(run->start, row.start) - row.start;
    size_t end = std::min<size_t>(run->end, row.end) - row.start;
    runs.push_back({static_cast<uint32_t>(start), static_cast<uint32_t>(end), run->style});
  }
}

}  // namespace corvel
