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

  const std::string read_text = reader.is_reading() ? found_.blocks.front().text : "";
  auto find = [&] {
    snapshot_ = take_snapshot(content, history_, layout, reader.wanted_rows);
    found_ = find_math_blocks(cache, snapshot_);
  };
  find();
  // The text may have become longer at either end.
  std::string_view text;
  if (!found_.blocks.empty()) text = found_.blocks.front().text;
  if (text.ends_with(read_text)) {
    reader.shift_source_offsets(text.size() - read_text.size());
  } else if (!text.starts_with(read_text)) {
    reader.leave();
    find();  // without the lines above that were read
  }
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
  if (pixels < 0 && panel.offset == most && !reader.place) return false;
  if (wanted >= most) {
    reader.leave();
  } else {
    reader.wanted_rows = snapshot_.extra_rows;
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
