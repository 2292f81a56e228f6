// Puts the blocks of a screen where they stand in one frame, as far as they are in view.
#pragma once
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "corvel/formulas/flow.h"
#include "corvel/screen/cell_metrics.h"

namespace corvel {

/// A block over its rows. Lengths are device pixels; `top` and `bottom` count from the window's
/// top.
struct FormulaPlacement {
  const MathBlock* block = nullptr;
  int top = 0;
  int bottom = 0;
  /// So much of the block lies above `top`.
  int offset = 0;
  /// Formulas at its edges may reach so far into what the rows around leave free.
  int free_edge = 0;

  int height() const { return bottom - top; }
  /// Whether the item is seen. A formula in a row outside that only reaches into the view isn't.
  bool shows(const FlowItem& item) const;
  /// What was printed in the lines that are seen, with all of each formula.
  std::string_view source() const;
};

struct FormulaFrame {
  /// The lowest first.
  std::vector<FormulaPlacement> blocks;
  /// The lowest one in which formulas are seen. It has buttons.
  std::optional<FormulaPlacement> panel;
};

/// `blocks` begin with the lowest.
FormulaFrame place_blocks(std::span<const MathBlock> blocks, const MathSnapshot& snapshot,
                          const CellMetrics& metrics);

}  // namespace corvel
