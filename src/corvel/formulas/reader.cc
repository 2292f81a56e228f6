/*
 * Ties pixel offsets to source bytes: scroll_to stores the item at the top, and scroll_offset
 * finds it again by its range.
 */
#include "corvel/formulas/reader.h"

#include <algorithm>

namespace corvel {
namespace {

const FlowItem* item_of(const MathBlock& block, size_t source) {
  auto found = std::ranges::find_if(block.items, [&](const FlowItem& item) {
    return source >= item.range.start && source < item.range.end;
  });
  return found == block.items.end() ? nullptr : &*found;
}

}  // namespace

int FormulaReader::scroll_offset(const MathBlock& block, int most) const {
  const FlowItem* item = place ? item_of(block, place->source) : nullptr;
  // With an item at 120 and 15 pixels the result is 135, or 100 if most is 100. A place that no
  // item holds gives the end.
  return item ? std::clamp(item->y + place->pixels, 0, most) : most;
}

void FormulaReader::scroll_to(const MathBlock& block, int offset) {
  auto top = std::ranges::find_if(
      block.items, [&](const FlowItem& item) { return item.y + item.height > offset; });
  place.reset();
  // The pixels are negative if offset lies in a gap above the item.
  if (top != block.items.end()) place = {top->range.start, offset - top->y};
}

int FormulaReader::sideways_offset(const FlowItem& item) const {
  return sideways && sideways->source == item.range.start ? sideways->pixels : 0;
}

void FormulaReader::shift_source_offsets(size_t bytes) {
  for (auto* shifted : {&place, &sideways}) {
    if (*shifted) (*shifted)->source += bytes;
  }
}

}  // namespace corvel
