// How a row is set where it is more than text: in a table, in a callout, as a part of a list.
#pragma once
#include <cstddef>
#include <vector>

#include "corvel/reader/markdown_preview.h"
#include "corvel/reader/row_table.h"

namespace corvel {

struct RowForm {
  /// Columns before the text.
  size_t indent = 0;

  /// The callouts around it, the outermost first.
  std::vector<CalloutAccent> callouts;
  /// It is the title of the innermost one...
  bool is_title = false;
  /// ...which is the name of its type, as written.
  bool names_type = false;

  /// Blanks that are shown before a place of the text, so that columns stand below each other.
  struct Padding {
    size_t place;
    size_t columns;
  };
  std::vector<Padding> paddings;

  /// In place of the text: parts of it side by side.
  struct Cell {
    Range text;
    size_t columns;
  };
  std::vector<Cell> cells;
};

}  // namespace corvel
