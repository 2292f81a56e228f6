#include "corvel/formulas/placement.h"

#include <algorithm>

namespace corvel {
namespace {

class Placing {
 public:
  Placing(const MathSnapshot& snapshot, const CellMetrics& metrics)
      : snapshot_(snapshot), metrics_(metrics) {}

  /// Over its own rows, some of which may lie above the view.
  std::optional<FormulaPlacement> place(const MathBlock& block) const {
    std::optional<FormulaPlacement> placed = over_rows(block);
    if (placed) show_from(std::max(-snapshot_.row_top(block.first_row), 0), *placed);
    return placed;
  }

  std::optional<FormulaPlacement> panel(const MathBlock& block, const FormulaReader& reader) const {
    std::optional<FormulaPlacement> placed = place(block);
    if (!placed) return std::nullopt;
    if (block.placement.rows_below > 0 && placed->height() < block.height) return std::nullopt;
    if (reader.place)
      show_from(reader.scroll_offset(block, std::max(block.height - placed->height(), 0)), *placed);
    return placed;
  }

 private:
  int view_row(size_t row) const {
    return static_cast<int>(row) - static_cast<int>(snapshot_.extra_rows);
  }

  std::optional<FormulaPlacement> over_rows(const MathBlock& block) const {
    const size_t below = block.placement.rows_below;
    const int first = std::max(view_row(below > 0 ? block.end_row : block.first_row), 0);
    const int end = std::min<int>(view_row(block.end_row + below), metrics_.rows);
    if (first >= end) return std::nullopt;
    return FormulaPlacement{.block = &block,
                            .top = static_cast<int>(metrics_.row_top(first)),
                            .bottom = static_cast<int>(metrics_.row_top(end))};
  }

  void show_from(int offset, FormulaPlacement& placed) const {
    placed.offset = offset;
    placed.free_above = offset == 0 ? snapshot_.free_edge() : 0;
    const bool is_end = offset + placed.height() >= placed.block->height;
    placed.free_below = is_end ? snapshot_.free_edge() : 0;
  }

  const MathSnapshot& snapshot_;
  const CellMetrics& metrics_;
};

}  // namespace

FormulaFrame place_blocks(std::span<const MathBlock> blocks, const MathSnapshot& snapshot,
                          const CellMetrics& metrics, const FormulaReader& reader) {
  FormulaFrame frame;
  if (blocks.empty()) return frame;
  const Placing placing(snapshot, metrics);
  frame.panel = placing.panel(blocks.front(), reader);
  for (const MathBlock& block : blocks.subspan(1)) {
    if (auto placed = placing.place(block)) frame.blocks.push_back(*placed);
  }
  return frame;
}

}  // namespace corvel
