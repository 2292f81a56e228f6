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
  return item ? std::clamp(item->y + place->pixels, 0, most) : most;
}

void FormulaReader::scroll_to(const MathBlock& block, int offset) {
  auto top = std::ranges::find_if(
      block.items, [&](const FlowItem& item) { return item.y + item.height > offset; });
  place.reset();
  if (top != block.items.end()) place = {top->range.start, offset - top->y};
}

int FormulaReader::sideways_offset(const FlowItem& item) const {
  return sideways && sideways->source == item.range.start ? sideways->pixels : 0;
}

void FormulaReader::shift_source_offsets(size_t bytes) {
  for (auto* shifted : {&place, &sideways}) {
    if (*shifted) (*shifted)->source += bytes;
  }
  for (auto* shifted : {&selection, &drag_origin}) {
    if (*shifted) *shifted = {(*shifted)->start + bytes, (*shifted)->end + bytes};
  }
}

static std::optional<ByteRange> range_at(const FormulaReader& reader, const MathBlock& block, int x,
                                         int y) {
  for (const FlowItem& item : block.items) {
    const int dx = x - item.x + reader.sideways_offset(item);
    if (y >= item.y && y < item.y + item.height && x >= item.x && dx < item.width)
      return source_range_at(item, dx);
  }
  return std::nullopt;
}

void FormulaReader::begin_selection(const MathBlock& block, int x, int y) {
  selection = drag_origin = range_at(*this, block, x, y);
}

void FormulaReader::extend_selection(const MathBlock& block, int x, int y) {
  if (!drag_origin) return;
  if (auto range = range_at(*this, block, x, y))
    selection = {std::min(range->start, drag_origin->start),
                 std::max(range->end, drag_origin->end)};
}

std::string_view FormulaReader::selected_source_text(std::string_view text) const {
  auto is_edge = [&](size_t at) {
    return at == text.size() ||
           (at < text.size() && (static_cast<unsigned char>(text[at]) & 0xC0) != 0x80);
  };
  if (!selection || selection->start > selection->end || !is_edge(selection->start) ||
      !is_edge(selection->end))
    return text;
  return text.substr(selection->start, selection->end - selection->start);
}

}  // namespace corvel
