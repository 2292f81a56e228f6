// A line of text with formulas in it, set into the rows that it had. A formula is narrower than its
// source, and what follows moves up: by whole words, and no columns are lost.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "corvel/formulas/flow.h"
#include "corvel/formulas/joined_rows.h"

namespace corvel {

/// A formula that has a picture.
struct ShownSpan {
  ByteRange range;
  /// Those that it shares with no text; none for one within a line.
  RowRange own_rows;
  std::shared_ptr<const Formula> formula;
  /// The same in the size of those within a line, for where there is less room.
  std::shared_ptr<const Formula> small;
};

/// With as many of the formulas as have room in it. Places count from the view's top.
std::vector<FlowItem> set_line(const JoinedRows& rows, ByteRange line,
                               std::span<const ShownSpan> formulas);

// Heights and tops are those of what is drawn, without the margins of the picture.
int ink_height(const FormulaImage& image);
/// As near to `wanted` as its rows let it. It leaves them no further than the text beside them has
/// room, and not at all if it's to keep apart from other formulas.
int top_in_rows(const Formula& formula, RowRange rows, int wanted, const MathSnapshot& snapshot);
FlowItem item_of(ByteRange range, std::shared_ptr<const Formula> formula, int top);

}  // namespace corvel
