// For tests and the fuzzer: feeds a terminal whatever comes, changes its size in between, and
// checks that it stays whole.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <string_view>

#include "base/fatal.h"
#include "brindle_terminal/term.h"
#include "parvex/processor.h"

namespace brindle_terminal {
namespace torture_detail {

inline void check(bool whole, std::string_view what) {
  if (!whole) base::fatal("the terminal is broken: {}", what);
}

inline void check_row(const Row& row, int columns) {
  check(row.columns() == columns, "a row's width");
  auto cells = row.cells();
  check(static_cast<int>(cells.size()) == columns, "the number of cells");
  bool after_wide = false;
  for (const Cell& cell : cells) {
    bool spacer = any(cell.flags & Flags::WideSpacer);
    check(spacer == after_wide, "a wide character in two halves");
    after_wide = any(cell.flags & Flags::Wide);
    bool is_last = &cell == &cells.back();
    check(is_last || !any(cell.flags & (Flags::WrappedLine | Flags::LeadingWideSpacer)),
          "the mark of a last cell in the middle");
    check(row.extra(cell).zero_width.size() <= max_zero_width, "zero-width characters");
  }
  check(!after_wide, "a wide character cut at the edge");
}

inline void check_grid(const Grid& grid) {
  check(grid.history_size() <= grid.history_limit(), "the history's size");
  check(grid.display_offset() >= 0 && grid.display_offset() <= grid.history_size(), "the view");
  for (int line = -grid.history_size(); line < grid.lines(); ++line)
    check_row(grid.row(line), grid.columns());
  for (const Cursor& cursor : {grid.cursor, grid.saved_cursor}) {
    check(cursor.point.line >= 0 && cursor.point.line < grid.lines(), "the cursor's line");
    check(cursor.point.column >= 0 && cursor.point.column < grid.columns(), "the cursor's column");
    check(!cursor.wrap_pending || cursor.point.column == grid.columns() - 1, "a pending wrap");
  }
}

inline void check_term(const Term& term) {
  check(term.region_top() >= 0 && term.region_top() < term.region_bottom(), "the region");
  check(term.region_bottom() <= term.lines(), "the region's end");
  if (auto selection = term.selection())
    check(selection->start.point.line >= -term.grid().history_size(), "the selection's start");
  check_grid(term.grid());
  check_grid(term.inactive_grid());
}

}  // namespace torture_detail

/// `input` is output of a program. Some bytes that UTF-8 never has stand for what happens
/// to the terminal in between:
///   F5 c l   another size: c columns, l lines
///   F6 n     the view scrolls by n, a signed byte
///   F7       the screen is drawn
///   F8       the output was cut here
///   F9 a b   the user selects from line a to line b
/// Ends the process when the terminal breaks.
inline void torture(std::string_view input) {
  using namespace torture_detail;
  TermListener listener;
  Term term(20, 6, Config{.history = 30, .kitty_keyboard = true, .osc52 = Osc52::CopyAndPaste},
            listener);
  parvex::Processor processor;
  auto next = [&] {
    if (input.empty()) return 0;
    int byte = static_cast<signed char>(input[0]);
    input.remove_prefix(1);
    return byte;
  };
  while (!input.empty()) {
    size_t length = std::min(input.find_first_of("\xF5\xF6\xF7\xF8\xF9"), input.size());
    // A copy of the exact size shows the sanitizer every read behind the end.
    processor.feed(term, std::string(input.substr(0, length)));
    input.remove_prefix(length);
    switch (static_cast<uint8_t>(next())) {
      case 0xF5: {
        int columns = next();
        term.resize(columns, next());
        break;
      }
      case 0xF6: term.scroll_display(next()); break;
      case 0xF7:
        for (const LineDamage& damage : term.damage().lines)
          check(damage.line < term.lines() && damage.right < term.columns(), "damage");
        term.reset_damage();
        break;
      case 0xF9: {
        int start = next() % term.lines();
        int end = next() % term.lines();
        term.set_selection(
            Selection{SelectionType::Simple, {{std::abs(start), 0}}, {{std::abs(end), 1}}});
        break;
      }
    }
  }
  check_term(term);
  processor.stop_sync(term);
  check_term(term);
}

}  // namespace brindle_terminal
