#include "corvel/formulas/placement.h"

#include <algorithm>

#include "math/typesetter.h"

namespace corvel {
namespace {

/// Rows of the view, without `end`.
struct RowRange {
  int first = 0;
  int end = 0;
};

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
    std::optional<FormulaPlacement> placed = over(rows_of(block), block);
    if (!placed) return std::nullopt;
    const int most = std::max(block.height - placed->height(), 0);
    placed->offset = reader.scroll_offset(block, most);
    const bool is_shown =
        block.placement.rows_below > 0
            ? placed->height() >= block.height
            : reader.place || formulas_within(block, placed->offset,
                                              placed->offset + placed->height(), most_cut_)
                                  .any;
    return is_shown ? placed : std::nullopt;
  }

  /// It can't be scrolled, so all of it has to be seen.
  std::optional<FormulaPlacement> inline_block(const MathBlock& block) const {
    std::optional<FormulaPlacement> placed = over(rows_of(block), block);
    if (!placed || block.placement.rows_below > 0) return std::nullopt;
    // Some of its rows may lie above the view.
    const int above = static_cast<int>(std::max<long>(
        static_cast<long>(snapshot_.extra_rows) - static_cast<long>(block.first_row), 0));
    const int hidden = static_cast<int>(static_cast<float>(above) * snapshot_.line_height);
    const int excess = std::max(block.height - hidden - placed->height(), 0);
    auto is_too_wide = [&](const FlowItem& item) {
      return item.formula && item.x + item.width > static_cast<int>(snapshot_.full_width_px);
    };
    if (excess > most_cut_ || std::ranges::any_of(block.items, is_too_wide)) return std::nullopt;
    placed->offset = hidden + excess / 2;
    const Seen seen =
        formulas_within(block, placed->offset, placed->offset + placed->height(), most_cut_);
    return seen.any && !seen.is_cut ? placed : std::nullopt;
  }

 private:
  RowRange rows_of(const MathBlock& block) const {
    auto row = [&](size_t index) {
      return static_cast<int>(index) - static_cast<int>(snapshot_.extra_rows);
    };
    const int end = row(block.end_row);
    if (block.placement.rows_below > 0)
      return {end, end + static_cast<int>(block.placement.rows_below)};
    return {row(block.first_row), end};
  }

  std::optional<FormulaPlacement> over(RowRange rows, const MathBlock& block) const {
    rows.first = std::max(rows.first, 0);
    rows.end = std::min<int>(rows.end, metrics_.rows);
    if (rows.first >= rows.end) return std::nullopt;
    return FormulaPlacement{.block = &block,
                            .top = static_cast<int>(metrics_.row_top(rows.first)),
                            .bottom = static_cast<int>(metrics_.row_top(rows.end))};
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
