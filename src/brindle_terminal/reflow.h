// Wraps text anew for another width.
//
// Rows that were wrapped are one line of text: they are joined, and cut where the new
// width ends. Rows keep their order and their markers.
#pragma once
#include <cstddef>
#include <vector>

#include "brindle_terminal/row.h"

namespace brindle_terminal {

/// A place in the text that is followed through the reflow. `column` may be one behind the
/// row's last cell: the text before it fills the row.
struct Place {
  size_t row = 0;
  int column = 0;
};

/// Returns the rows at the new width. `cursor` and `view` are moved to where their text went.
std::vector<Row> reflow(std::vector<Row> rows, int columns, Place& cursor, Place& view);

}  // namespace brindle_terminal
