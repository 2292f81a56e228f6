#include "brindle_terminal/row_ring.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace brindle_terminal {

RowRing::RowRing(int columns, int lines, int history_limit) {
  put({}, columns, lines, history_limit);
}

void RowRing::advance(int count) {
  history_ = std::min(history_ + count, history_limit_);
  top_ = static_cast<int>(index(count));
}

void RowRing::rotate(int first, int last, int count) {
  // When the screen lies across the ring's end, the ring is turned so that it begins with the
  // screen. The next time is a whole ring away.
  if (top_ + lines_ > size()) {
    std::ranges::rotate(ring_, ring_.begin() + top_);
    top_ = 0;
  }
  auto begin = ring_.begin() + top_ + first;
  std::rotate(begin, begin + count, begin + (last - first));
}

void RowRing::forget_history() {
  // The rows are used again, but a long history isn't kept in store for the next one.
  constexpr int kept = 1000;
  for (int line = -history_; line < -kept; ++line) (*this)[line].release();
  history_ = 0;
}

std::vector<Row> RowRing::take() {
  std::vector<Row> rows;
  rows.reserve(ring_.size());
  for (int line = -history_; line < lines_; ++line) rows.push_back(std::move((*this)[line]));
  ring_.clear();
  rows_.clear();
  return rows;
}

void RowRing::put(std::vector<Row> rows, int columns, int lines, int history_limit) {
  rows_ = std::move(rows);
  lines_ = lines;
  history_limit_ = history_limit;
  history_ = top_ = std::max(static_cast<int>(rows_.size()) - lines, 0);
  rows_.reserve(size());
  while (std::ssize(rows_) < size()) rows_.emplace_back(columns);
  ring_.resize(size());
  std::ranges::transform(rows_, ring_.begin(), [](Row& row) { return &row; });
}

}  // namespace brindle_terminal
