#include "ondrel_vt/row_writer.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <span>

namespace ondrel_vt {
namespace {

using brindle_terminal::Cell;
using brindle_terminal::Flags;
using brindle_terminal::Row;

constexpr std::string_view wide_space = "\u3000";

}  // namespace

/// Moves to the next line. Lines that come into view get the pen's background, so the pen must
/// be the plain one then.
void RowWriter::start_row() {
  if (!above_) return;
  const Cell& last = above_->cells().back();
  if (any(last.flags & Flags::LeadingWideSpacer)) {
    // Only a wide character that doesn't fit leaves such a cell, in its own colours.
    pen_.set(pen_of(*above_, last));
    out_ += wide_space;
    pen_.set({});
    out_ += "\r\x1b[K";
  } else {
    pen_.set({});
    out_ += above_->wraps() ? " \r" : "\r\n";
  }
  column_ = 0;
}

/// What is skipped are blanks that nobody coloured.
void RowWriter::go_to(int column) {
  constexpr int short_gap = 4;  // spaces take fewer bytes than a sequence
  int gap = column - column_;
  if (gap > 0 && gap <= short_gap && pen_.is_plain()) {
    out_.append(gap, ' ');
  } else if (gap != 0) {
    fmt::format_to(std::back_inserter(out_), "\x1b[{}G", column + 1);
  }
  column_ = column;
}

/// A tab stands in the cell where it was typed. Stops are still at every eighth column.
void RowWriter::put_tab(const Row& row, int column) {
  const Cell& cell = row.cells()[column];
  if (cell != Cell{.character = U'\t'}) {
    pen_.print(row, cell);
    fmt::format_to(std::back_inserter(out_), "\x1b[{}G", column + 1);
  }
  out_ += '\t';
  column_ = std::min((column / 8 + 1) * 8, row.columns() - 1);
}

void RowWriter::write(const Row& row) {
  start_row();
  above_ = &row;
  std::span<const Cell> cells = row.cells();
  int last = row.columns() - 1;
  for (int column = 0; column <= last; ++column) {
    const Cell& cell = cells[column];
    bool goes_on = column == last && row.wraps();
    if (any(cell.flags & Flags::WideSpacer) || (cell == Cell{} && !goes_on)) continue;
    go_to(column);
    if (any(cell.flags & Flags::LeadingWideSpacer)) return;
    if (cell.character == U'\t' && !goes_on) {
      put_tab(row, column);
    } else {
      pen_.print(row, cell);
      column_ += any(cell.flags & Flags::Wide) ? 2 : 1;
    }
  }
}

void RowWriter::finish() {
  if (!above_) return;
  const Cell& last = above_->cells().back();
  if (any(last.flags & Flags::LeadingWideSpacer)) pen_.print(*above_, last);
}

}  // namespace ondrel_vt
