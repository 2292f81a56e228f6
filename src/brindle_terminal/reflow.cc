#include "brindle_terminal/reflow.h"

#include <algorithm>
#include <array>
#include <span>
#include <utility>

namespace brindle_terminal {
namespace {

class Reflow {
 public:
  Reflow(size_t rows, int columns) : columns_(columns) { done_.reserve(rows); }

  /// Adds a row that needs no cutting as it is. Its first `length` cells are text.
  void keep(Row row, int length, bool goes_on) {
    row.set_columns(columns_);
    if (goes_on && length < columns_) row.erase(length, columns_, NamedColor::Background);
    done_.push_back(std::move(row));
    filled_ = length;
    goes_on_ = goes_on;
  }

  /// Adds the first `length` cells of a row to the text, cutting where a row is full.
  /// Moves those of the `places` that are in this row.
  void add(const Row& row, int length, bool goes_on, std::span<Place*> places) {
    if (!goes_on_) start_row();
    uint8_t marker = row.marker();
    std::array<int, 2> columns{};
    std::ranges::transform(places, columns.begin(), &Place::column);
    for (int from = 0; from < length;) {
      if (filled_ == columns_) wrap();
      int count = fitting(row, from, length);
      for (size_t i = 0; i < places.size(); ++i)
        if (columns[i] >= from && columns[i] < from + count)
          *places[i] = {done_.size() - 1, filled_ + columns[i] - from};
      done_.back().append(filled_, row, from, from + count);
      done_.back().add_marker(std::exchange(marker, 0));
      from += count;
      filled_ += count;
      if (from < length && filled_ < columns_) end_with_spacer();
    }
    for (size_t i = 0; i < places.size(); ++i)
      if (columns[i] >= length)
        *places[i] = {done_.size() - 1, std::min(filled_ + columns[i] - length, columns_)};
    done_.back().add_marker(marker);
    goes_on_ = goes_on;
  }

  bool goes_on() const { return goes_on_; }
  size_t size() const { return done_.size(); }
  std::vector<Row> take() { return std::move(done_); }

 private:
  void start_row() {
    done_.emplace_back(columns_);
    filled_ = 0;
  }

  void wrap() {
    done_.back().at(columns_ - 1).flags |= Flags::WrappedLine;
    start_row();
  }

  /// How many cells from `from` on the last row has room for. A wide character isn't cut.
  int fitting(const Row& row, int from, int length) const {
    int room = columns_ - filled_;
    if (length - from <= room) return length - from;
    return any(row.cells()[from + room].flags & Flags::WideSpacer) ? room - 1 : room;
  }

  void end_with_spacer() {
    done_.back().at(columns_ - 1) = {.flags = Flags::LeadingWideSpacer};
    filled_ = columns_;
  }

  int columns_;
  std::vector<Row> done_;
  int filled_ = 0;        // cells of the last row that are text
  bool goes_on_ = false;  // what is added next belongs to the last row's line
};

}  // namespace

std::vector<Row> reflow(std::vector<Row> rows, int columns, Place& cursor, Place& view) {
  Reflow text(rows.size(), columns);
  const size_t cursor_row = cursor.row;
  const size_t view_row = view.row;
  for (size_t i = 0; i < rows.size(); ++i) {
    Row row = std::move(rows[i]);
    bool goes_on = i + 1 < rows.size() && row.wraps();
    int length = goes_on ? row.columns() - row.ends_with(Flags::LeadingWideSpacer) : row.occupied();
    std::array<Place*, 2> here{};
    size_t places = 0;
    if (i == cursor_row) {
      here[places++] = &cursor;
      // Blanks before the cursor are text too.
      length = std::max(length, std::min(cursor.column, row.columns()));
    }
    if (i == view_row) here[places++] = &view;

    if (!text.goes_on() && length <= columns) {
      for (size_t place = 0; place < places; ++place) here[place]->row = text.size();
      text.keep(std::move(row), length, goes_on);
    } else {
      text.add(row, length, goes_on, std::span(here).first(places));
    }
  }
  return text.take();
}

}  // namespace brindle_terminal
