// One line of cells.
//
// A row stores its cells only up to the last one that somebody wrote or asked for; the
// rest are blanks of one colour and exist only as that colour. So a row is cleared by
// forgetting its cells, text is written once and not twice, and a history of short lines
// costs little. Readers don't notice: `cells()` always has all columns. It may have to store
// them first, so two threads mustn't read at the same time.
//
// The two halves of a wide character stay together: whatever overwrites one half makes
// the other a blank.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>
#include <vector>

#include "brindle_terminal/cell.h"
#include "brindle_terminal/cursor.h"

namespace brindle_terminal {

class Row {
 public:
  explicit Row(int columns = 0) : columns_(static_cast<uint16_t>(columns)) {}

  int columns() const { return columns_; }
  std::span<const Cell> cells() const {
    store(columns_);
    return {cells_.get(), columns_};
  }
  /// The cells that are stored. What follows them is blank.
  std::span<const Cell> written() const { return {cells_.get(), stored_}; }
  /// Zero-width characters, underline colour and hyperlink of a cell of this row.
  const CellExtra& extra(const Cell& cell) const;
  /// The text goes on in the next row.
  bool wraps() const { return ends_with(Flags::WrappedLine); }
  /// The number of cells up to the last one that shows something.
  int occupied() const;

  /// Bits of `parvex::SemanticMark`: what the shell said about this line.
  uint8_t marker() const { return marker_; }
  void add_marker(uint8_t bits) { marker_ |= bits; }

  // What follows changes the row; it is for the terminal only.

  /// Blanks of one colour, no marker.
  void reset(Color background) {
    rest_ = background;
    stored_ = 0;
    has_wide_ = false;
    marker_ = 0;
    extra_count_ = 0;
  }

  /// The cells [first, last), every one of which the caller overwrites.
  Cell* overwrite(int first, int last) {
    if (has_wide_) [[unlikely]]
      part(first, last);
    store(first);
    stored_ = static_cast<uint16_t>(std::max<int>(stored_, last));
    return cells_.get() + first;
  }
  /// Nothing is stored from `column` on: a block of cells may be written there for fewer.
  bool is_free_from(int column) const { return column >= stored_; }
  /// A cell as it is, to be changed.
  Cell& at(int column) {
    store(column + 1);
    return cells_[column];
  }

  /// Makes [first, last) blanks.
  void erase(int first, int last, Color background);
  /// Moves the cells from `column` on to the right; those that leave the row are lost.
  void insert_blanks(int column, int count, Color background);
  /// Removes cells; blanks move in from the right.
  void remove(int column, int count, Color background);

  /// Characters that take two cells were written.
  void note_wide() { has_wide_ = true; }
  bool has_wide() const { return has_wide_; }

  /// Keeps the underline colour and hyperlink of a pen that has any, for cells of this row.
  /// Returns their `Cell::extra`.
  uint16_t keep_extra(const Pen& pen);
  /// Puts a character of no width on a cell.
  void add_zero_width(int column, char32_t character);

  /// Cuts the row, or adds blanks of the default colour.
  void set_columns(int columns);
  /// Copies cells of another row behind the first `length` ones of this row.
  void append(int length, const Row& source, int first, int last);
  bool ends_with(Flags flags) const {
    return stored_ == columns_ && columns_ > 0 && any(cells_[columns_ - 1].flags & flags);
  }
  void clear_at_end(Flags flags) {
    if (ends_with(flags)) cells_[columns_ - 1].flags &= ~flags;
  }
  /// Gives back the memory of a row that was reset.
  void release();

 private:
  struct Free {
    void operator()(Cell* cells) const { std::free(cells); }
  };

  /// Stores the cells [0, count).
  void store(int count) const {
    if (count > stored_ || capacity_ < columns_) [[unlikely]]
      store_blanks(count);
  }
  void store_blanks(int count) const;
  void reserve(int count) const;
  /// Makes blanks of a wide character whose halves are on both sides of a column.
  void part(int column);
  void part(int first, int last) {
    part(first);
    part(last);
  }
  void take_extras(int to, const Row& source, int from, int count);
  CellExtra& add_extra();
  void forget_unused_extras();

  mutable std::unique_ptr<Cell[], Free> cells_;
  // The first `extra_count_` are in use; the others wait to be used again.
  std::unique_ptr<std::vector<CellExtra>> extras_;
  Color rest_ = NamedColor::Background;  // background of the cells that aren't stored
  uint16_t columns_;
  mutable uint16_t stored_ = 0;
  mutable uint16_t capacity_ = 0;
  bool has_wide_ = false;
  uint8_t marker_ = 0;
  uint16_t extra_count_ = 0;
};
static_assert(sizeof(Row) == 32, "there are many rows");

}  // namespace brindle_terminal
