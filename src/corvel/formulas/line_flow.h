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
  /// The rows that it shares with no text; none for one within a line.
  RowRange own_rows;
  /// As it's drawn in rows of its own.
  SizedFormula large;
  /// As it's drawn within a line.
  SizedFormula in_line;
  /// Within a line it would touch another one above or below: it's lower there, and stays in its
  /// row.
  bool keeps_apart = false;
};

/// The text of a line and as many of its formulas as have room there, from left to right. Places
/// count from the snapshot's first row.
std::vector<FlowItem> set_line(const JoinedRows& rows, ByteRange line,
                               std::span<const ShownSpan> formulas);

// The top of a formula is that of what is drawn, without the margins of its picture.

/// The top that is nearest to `wanted` for a formula in the size of a line. It leaves `rows` no
/// further than the text beside them has room, and not at all if it's to keep apart from others.
int top_in_rows(const ShownSpan& span, RowRange rows, int wanted, const MathSnapshot& snapshot);
FlowItem item_of(ByteRange range, const SizedFormula& formula, int top);

}  // namespace corvel
