// The rows of a grid in a ring: the screen and, above it, the history.
//
// The ring always has room for the whole history. When the screen moves down in it, the
// rows that come into view at the bottom are the ones that the history no longer wants.
// Lines change places by their pointers: scrolling copies no text and allocates nothing.
#pragma once
#include <cstddef>
#include <vector>

#include "brindle_terminal/row.h"

namespace brindle_terminal {

class RowRing {
 public:
  RowRing(int columns, int lines, int history_limit);

  int lines() const { return lines_; }
  int history() const { return history_; }
  int history_limit() const { return history_limit_; }

  /// Line 0 is the top of the screen, -history() the oldest row.
  Row& operator[](int line) { return *ring_[index(line)]; }
  const Row& operator[](int line) const { return *ring_[index(line)]; }

  /// Moves the screen down by `count` rows. What it leaves becomes history; the rows that
  /// come in at the bottom hold anything.
  void advance(int count);
  /// Moves lines of the screen, [first, last), up by `count`, and the topmost ones to the end.
  void rotate(int first, int last, int count);
  void forget_history();

  /// All rows in use, oldest first. The ring must be given rows again.
  std::vector<Row> take();
  /// The last `lines` rows become the screen, the others, at most `history_limit`, the
  /// history.
  void put(std::vector<Row> rows, int columns, int lines, int history_limit);

 private:
  size_t index(int line) const {
    int at = top_ + line;
    if (at < 0) [[unlikely]]
      return at + size();
    return at < size() ? at : at - size();
  }
  int size() const { return lines_ + history_limit_; }

  std::vector<Row*> ring_;
  std::vector<Row> rows_;  // in any order
  int top_ = 0;            // where line 0 is in the ring
  int lines_ = 0;
  int history_ = 0;
  int history_limit_ = 0;
};

}  // namespace brindle_terminal
