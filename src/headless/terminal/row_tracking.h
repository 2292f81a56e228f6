// Which rows of a terminal's screen changed since each of its two readers last looked:
// the view that paints it, and whoever follows the text of its rows.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "brindle_terminal/term.h"

namespace headless {

struct RowChanges {
  /// The rows moved up by so many before the changes that follow.
  size_t scrolled = 0;
  /// Every row may have changed; the marks then mean nothing.
  bool all = false;
  /// One for each row, 1 where it changed; empty when none did.
  std::vector<uint8_t> marks;

  void mark(size_t row, size_t rows) {
    marks.resize(rows);
    marks[row] = 1;
  }
  void scroll(size_t lines, size_t rows);
  void clear();
};

/// Lives under its terminal's lock.
class RowTracking {
 public:
  /// Notes what the terminal says it has changed, and makes it forget that. Call it
  /// after every change, so that a small one never hides behind a great one.
  void track(brindle_terminal::Term& term);

  // Each gives the memory of `changes` back to be used again.
  void take_screen_changes(RowChanges& changes) { take(screen_, changes); }
  void take_pane_changes(RowChanges& changes) { take(pane_, changes); }

 private:
  static void take(RowChanges& from, RowChanges& to);

  RowChanges screen_;
  RowChanges pane_;  // knows nothing of scrolling: text that moved has changed
  uint64_t seen_scrolled_ = 0;
};

}  // namespace headless
