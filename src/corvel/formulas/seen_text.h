// The text of a block as it is seen, and the terminal's cells that hold it. What is selected,
// copied and opened are cells; here they are found wherever the block draws them, and the other way
// round.
//
//   SeenText text = screen.text_of(block);
//   text.point_at(x, y, pointed);                     // which cells are there?
//   for (auto& box : text.boxes(selected, size))      // where are these cells?
#pragma once
#include <cstddef>
#include <optional>
#include <vector>

#include "corvel/formulas/flow.h"
#include "corvel/screen/selection.h"
#include "vantor/values/geometry.h"

namespace corvel {

/// Made anew for each frame and each event, because it points to what it was made from. Places are
/// device pixels from the block's upper left corner.
class SeenText {
 public:
  SeenText(const MathBlock& block, const MathSnapshot& snapshot);

  /// Tells which text lies at a place. A formula is only marked as a whole.
  void point_at(int x, int y, PointedText& pointed) const;

  /// What is to be marked of them, line by line, in a block of this size.
  std::vector<vantor::DeviceBounds> boxes(const CellRange& cells, vantor::DeviceSize size) const;

  /// Cells of one row that are drawn beside each other.
  struct Piece {
    ColumnRange columns;
    vantor::DevicePoint lower_left;
  };
  /// The places at which cells are drawn as text.
  std::vector<Piece> pieces(int row, ColumnRange columns) const;
  /// The point on the base line where a caret before this cell stands. None in a blank row.
  std::optional<vantor::DevicePoint> caret_at(ScreenCellPlace cell) const;

 private:
  struct Line;
  std::vector<Line> lines() const;
  /// The row of the block that has this byte of its text.
  size_t row_of(size_t byte) const;
  ScreenCellPlace cell_of(size_t byte) const;
  size_t byte_of(ScreenCellPlace cell) const;
  ByteRange bytes_in(const CellRange& cells) const {
    return {byte_of(cells.start), byte_of(cells.end)};
  }

  const MathBlock& block_;
  /// The block's first row, counted from the top of the view; negative above it.
  const int first_row_;
  const int last_column_;
  std::vector<ByteRange> rows_;
};

}  // namespace corvel
