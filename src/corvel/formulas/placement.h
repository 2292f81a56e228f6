// Where the blocks of a screen stand in one frame. What doesn't fit stays text.
#pragma once
#include <optional>
#include <span>
#include <vector>

#include "corvel/formulas/flow.h"
#include "corvel/formulas/reader.h"
#include "corvel/screen/cell_metrics.h"

namespace corvel {

/// A block over its rows. Lengths are device pixels, those of the window's for `top` and `bottom`.
struct FormulaPlacement {
  const MathBlock* block = nullptr;
  int top = 0;
  int bottom = 0;
  /// So much of the block lies above `top`.
  int offset = 0;
  /// Formulas at its edges may reach so far into what the rows around leave free.
  int free_above = 0;
  int free_below = 0;

  int height() const { return bottom - top; }
  bool shows(const FlowItem& item) const {
    return item.y + item.height > offset - free_above && item.y < offset + height() + free_below;
  }
};

struct FormulaFrame {
  std::vector<FormulaPlacement> blocks;
  /// The lowest one, which can be scrolled and has buttons.
  std::optional<FormulaPlacement> panel;
};

/// `blocks` begin with the lowest.
FormulaFrame place_blocks(std::span<const MathBlock> blocks, const MathSnapshot& snapshot,
                          const CellMetrics& metrics, const FormulaReader& reader);

}  // namespace corvel
