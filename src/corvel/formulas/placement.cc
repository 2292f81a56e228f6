/*
 * Works out which pixels of the window each block covers in a frame, and which of its items can be
 * seen there. place_blocks calls place for each block, drops those wholly out of view and uses
 * shows to pick the panel. A placement points into the caller's blocks, so these must outlive the
 * frame.
 */
#include "corvel/formulas/placement.h"

#include <algorithm>

#include "math/typesetter.h"

namespace corvel {

bool FormulaPlacement::shows(const FlowItem& item) const {
  // Rows may be a pixel higher than those that items were laid out in.
  const int edge = item.formula ? free_edge + math::FormulaPicture::margin : 1;
  return item.y + item.height - edge > offset && item.y + edge < offset + height();
}

std::string_view FormulaPlacement::source() const {
  // Starts inside out, so that min and max take over the first shown item's range. If none is
  // shown, substr begins at the text's end and gives an empty view, whatever count the subtraction
  // wraps to.
  ByteRange seen{block->text.size(), 0};
  for (const FlowItem& item : block->items) {
    if (shows(item))
      seen = {std::min(seen.start, item.range.start), std::max(seen.end, item.range.end)};
  }
  return std::string_view(block->text).substr(seen.start, seen.end - seen.start);
}

/// Over its own rows, some of which may lie outside of the view.
static std::optional<FormulaPlacement> place(const MathBlock& block, const MathSnapshot& snapshot,
                                             const CellMetrics& metrics) {
  auto view_row = [&](size_t row) {
    // Signed, as rows above the view get negative numbers: row 8 is -2 if the view starts at row
    // 10.
    return static_cast<int>(row) - static_cast<int>(snapshot.view_row);
  };
  // With rows_below, the block is drawn in the rows behind its source, not over it.
  const size_t first_row = block.rows_below > 0 ? block.end_row : block.first_row;
  const int first = std::max(view_row(first_row), 0);
  const int end = std::min<int>(view_row(block.end_row + block.rows_below), metrics.rows);
  if (first >= end) return std::nullopt;
  return FormulaPlacement{.block = &block,
                          .top = static_cast<int>(metrics.row_top(first)),
                          .bottom = static_cast<int>(metrics.row_top(end)),
                          .offset = std::max(-snapshot.drawn_top(first_row), 0),
                          .free_edge = snapshot.free_edge()};
}

FormulaFrame place_blocks(std::span<const MathBlock> blocks, const MathSnapshot& snapshot,
                          const CellMetrics& metrics) {
  FormulaFrame frame;
  for (const MathBlock& block : blocks) {
    const std::optional<FormulaPlacement> placed = place(block, snapshot, metrics);
    if (!placed) continue;
    const bool has_formulas = std::ranges::any_of(
        block.items, [&](const FlowItem& item) { return item.formula && placed->shows(item); });
    if (has_formulas && !frame.panel) frame.panel = placed;
    frame.blocks.push_back(*placed);
  }
  return frame;
}

}  // namespace corvel
