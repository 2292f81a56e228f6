#include "corvel/formulas/placement.h"

#include <algorithm>

#include "math/typesetter.h"

namespace corvel {
namespace {

/// What is seen of the block's formulas, cut off by less than anybody would notice.
struct Seen {
  bool any = false;
  /// Half a formula would be seen.
  bool is_cut = false;
};

Seen formulas_within(const MathBlock& block, int top, int bottom, int most_cut) {
  constexpr int margin = math::FormulaPicture::margin;
  Seen seen;
  for (const FlowItem& item : block.items) {
    if (!item.formula) continue;
    const int first = item.y + margin;
    const int end = item.y + item.height - margin;
    if (end <= top || first >= bottom) continue;
    const int cut = std::max(top - first, 0) + std::max(end - bottom, 0);
    (cut <= most_cut ? seen.any : seen.is_cut) = true;
  }
  return seen;
}

class Placing {
 public:
  Placing(const MathSnapshot& snapshot, const CellMetrics& metrics)
      : snapshot_(snapshot),
        metrics_(metrics),
        most_cut_(static_cast<int>(snapshot.line_height / 4)) {}

  std::optional<FormulaPlacement> panel(const MathBlock& block, const FormulaReader& reader) const {
    std::optional<FormulaPlacement> placed = over_rows(block);
    if (!placed) return std::nullopt;
    show_from(reader.scroll_offset(block, std::max(block.height - placed->height(), 0)), *placed);
    const bool is_shown = block.placement.rows_below > 0 ? placed->height() >= block.height
                                                         : reader.place || formulas_in(*placed).any;
    return is_shown ? placed : std::nullopt;
  }

  /// It can't be scrolled, so all of it has to be seen.
  std::optional<FormulaPlacement> inline_block(const MathBlock& block) const {
    std::optional<FormulaPlacement> placed = over_rows(block);
    if (!placed) return std::nullopt;
    // Some of its rows may lie above the view.
    const int above = std::max(-view_row(block.first_row), 0);
    show_from(static_cast<int>(static_cast<float>(above) * snapshot_.line_height), *placed);
    const Seen seen = formulas_in(*placed);
    return seen.any && !seen.is_cut ? placed : std::nullopt;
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
    const auto free = static_cast<int>(snapshot_.free_edge());
    placed.offset = offset;
    placed.free_above = offset == 0 ? free : 0;
    placed.free_below = offset + placed.height() >= placed.block->height ? free : 0;
  }

  Seen formulas_in(const FormulaPlacement& placed) const {
    return formulas_within(*placed.block, placed.offset - placed.free_above,
                           placed.offset + placed.height() + placed.free_below, most_cut_);
  }

  const MathSnapshot& snapshot_;
  const CellMetrics& metrics_;
  const int most_cut_;
};

}  // namespace

FormulaFrame place_blocks(std::span<const MathBlock> blocks, const MathSnapshot& snapshot,
                          const CellMetrics& metrics, const FormulaReader& reader) {
  FormulaFrame frame;
  if (blocks.empty()) return frame;
  const Placing placing(snapshot, metrics);
  frame.panel = placing.panel(blocks.front(), reader);
  for (const MathBlock& block : blocks.subspan(1)) {
    if (auto placed = placing.inline_block(block)) frame.blocks.push_back(*placed);
  }
  return frame;
}

}  // namespace corvel
