// A line of text with formulas in it, set into the rows that it had. A formula is narrower than its
// source, and what follows moves up: by whole words, and no columns are lost.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "corvel/formulas/flow.h"
#include "corvel/formulas/joined_rows.h"

namespace corvel {

struct SizedFormula {
  std::shared_ptr<const Formula> formula;
  /// The one of its pictures that has room; null for none.
  const FormulaImage* image = nullptr;
};

/// A formula that has pictures.
struct ShownSpan {
  ByteRange range;
  /// Those that it shares with no text; none for one within a line.
  RowRange own_rows;
  /// For its own rows.
  SizedFormula large;
  /// In the size of those within a line.
  SizedFormula in_line;
  /// In a line it would touch another one above or below: it's lower there, and stays in its row.
  bool keeps_apart = false;
};

/// With as many of the formulas as have room in it. Places count from the snapshot's first row.
std::vector<FlowItem> set_line(const JoinedRows& rows, ByteRange line,
                               std::span<const ShownSpan> formulas);

// Tops are those of what is drawn, without the margins of the picture.

/// As near to `wanted` as its rows let one in the size of a line. It leaves them no further than
/// the text beside them has room, and not at all if it's to keep apart from other formulas.
int top_in_rows(const ShownSpan& span, RowRange rows, int wanted, const MathSnapshot& snapshot);
FlowItem item_of(ByteRange range, const SizedFormula& formula, int top);

}  // namespace corvel
