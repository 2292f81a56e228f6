#include "corvel/formulas/formula_screen.h"

#include <algorithm>
#include <string>
#include <utility>

namespace corvel {

void FormulaScreen::update(const headless::ScreenContent& content, const FormulaLayout& layout,
                           FormulaCache& cache) {
  Key key{.history = history_.revision(), .cache = cache.revision(), .layout = layout};
  if (key_ == key) return;
  key_ = key;
  if (context_.terminal != history_.context().terminal) reader = {};
  // New lines end the reader's place.
  if (std::exchange(context_, history_.context()) != history_.context()) reader.leave();
  if (!history_.may_have_math()) {
    reader.leave();
    found_ = {};
    return;
  }

  MathSnapshot next = take_snapshot(content, history_, layout, reader.wanted_rows);
  if (reader.is_reading()) keep_place(next);
  const std::string read_text = reader.is_reading() ? found_.blocks.front().text : "";
  snapshot_ = std::move(next);
  found_ = find_math_blocks(cache, snapshot_);
  if (!reader.is_reading()) return;
  // The same text, with more in front of it.
  if (!found_.blocks.empty() && found_.blocks.front().text.ends_with(read_text)) {
    reader.shift_source_offsets(found_.blocks.front().text.size() - read_text.size());
  } else {
    reader.leave();
  }
}

/// What somebody reads stays as it is while the screen changes, as long as there is text at all.
void FormulaScreen::keep_place(MathSnapshot& next) {
  if (found_.blocks.empty()) return reader.leave();
  const MathBlock& panel = found_.blocks.front();
  const size_t moved = next.extra_rows - snapshot_.extra_rows;  // may wrap around, and back again
  const size_t end = panel.end_row + moved;
  bool is_there =
      end <= next.rows.size() && rows_still_scannable(next, panel.first_row + moved, end);
  for (size_t row = end; is_there && row < end + panel.placement.rows_below; ++row)
    is_there = row < next.rows.size() && next.rows[row].is_blank();
  if (!is_there) return reader.leave();

  const std::vector<MathRow>& before = snapshot_.rows;
  const bool has_more = next.rows.size() >= before.size() &&
                        std::equal(before.rbegin(), before.rend(), next.rows.rbegin());
  if (has_more) return;
  next.rows = before;
  next.cursor_row = snapshot_.cursor_row;
  next.extra_rows = snapshot_.extra_rows;
  next.has_more_above = snapshot_.has_more_above;
}

// ---- Scrolling ----

bool FormulaScreen::scroll(const FormulaPlacement& panel, int pixels) {
  const MathBlock& block = *panel.block;
  const int most = std::max(block.height - panel.height(), 0);
  const int wanted = panel.offset - pixels;
  if (wanted < 0 && block.first_row == 0 && snapshot_.has_more_above) {
    // The paragraph goes on above the view.
    constexpr size_t more_rows = 64;
    reader.wanted_rows = std::min(history_.count(), snapshot_.extra_rows + more_rows);
    reader.place = {block.items.front().range.start, wanted - block.items.front().y};
    return true;
  }
  if (pixels > 0 && panel.offset == 0) return false;
  if (pixels < 0 && panel.offset == most && (!reader.place || reader.selection)) return false;
  if (wanted >= most && !reader.selection) {
    reader.leave();
  } else {
    reader.scroll_to(block, std::clamp(wanted, 0, most));
  }
  return true;
}

bool FormulaScreen::scroll_sideways(const FormulaPlacement& panel, int y, int pixels) {
  const auto width = static_cast<int>(snapshot_.width_px);
  for (const FlowItem& item : panel.block->items) {
    if (!item.formula || item.width <= width || y < item.y || y >= item.y + item.height) continue;
    const int before = reader.sideways_offset(item);
    const int offset = std::clamp(before - pixels, 0, item.width - width);
    if (offset == before) return false;
    reader.sideways = {item.range.start, offset};
    reader.scroll_to(*panel.block, panel.offset);
    return true;
  }
  return false;
}

int FormulaScreen::lines_above(const FormulaPlacement& panel) const {
  if (!reader.place) return 0;
  auto top = std::ranges::find_if(panel.block->items, [&](const FlowItem& item) {
    return item.y + item.height > panel.offset;
  });
  if (top == panel.block->items.end()) return 0;
  return std::max(static_cast<int>(snapshot_.extra_rows) - static_cast<int>(top->row), 0);
}

}  // namespace corvel
