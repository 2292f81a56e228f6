/*
 * Blocks are laid out again only when the cache's revision or the layout differs from the key. New
 * rows and a moved formula clear that key to force it. How far a formula was moved is kept with
 * its line rather than in the blocks, so it outlasts them.
 */
#include "corvel/formulas/formula_screen.h"

#include <algorithm>

namespace corvel {

bool FormulaScreen::read(const headless::TerminalState& terminal, bool changed) {
  const bool has_changed = lines_.read(terminal, changed);
  if (has_changed) key_.reset();
  return has_changed;
}

void FormulaScreen::update(const headless::ScreenContent& content, const FormulaLayout& layout,
                           FormulaCache& cache) {
  const Key key{.cache = cache.revision(), .layout = layout};
  if (key_ == key) return;
  key_ = key;
  if (!lines_.may_have_math()) {
    found_ = {};
    return;
  }
  snapshot_ = take_snapshot(content, lines_, layout);
  found_ = find_math_blocks(cache, snapshot_);
  if (!moved_) return;
  for (MathBlock& block : found_.blocks) {
    for (FlowItem& item : block.items) {
      if (overhang(item) > 0 && snapshot_.first_line + item.row == moved_->line)
        item.x = -std::min(moved_->pixels, overhang(item));
    }
  }
}

bool FormulaScreen::move_sideways(const MathBlock& block, int y, int pixels) {
  const auto item = std::ranges::find_if(block.items, [&](const FlowItem& item) {
    return overhang(item) > 0 && y >= item.y && y < item.y + item.height;
  });
  if (item == block.items.end()) return false;
  // At -10 with an overhang of 50, a move by -100 gives 110, which is cut to 50.
  const int moved = std::clamp(-item->x - pixels, 0, overhang(*item));
  if (moved == -item->x) return false;
  moved_ = {snapshot_.first_line + item->row, moved};
  key_.reset();
  return true;
}

}  // namespace corvel
