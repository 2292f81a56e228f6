#include "corvel/formulas/reader.h"

#include <algorithm>
#include <iterator>
#include <utility>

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

// ---- The selection ----

/// The item that is nearest to a place: one of the nearest line.
static const FlowItem& nearest_item(const MathBlock& block, int x, int y) {
  auto distance = [](int place, int start, int length) {
    return std::max({start - place, place - start - length + 1, 0});
  };
  auto is_nearer = [&](const FlowItem& a, const FlowItem& b) {
    return distance(y, a.y, a.height) < distance(y, b.y, b.height);
  };
  const int line = std::ranges::min_element(block.items, is_nearer)->baseline;
  return *std::ranges::min_element(block.items, {}, [&](const FlowItem& item) {
    return std::pair(item.baseline != line, distance(x, item.x, item.width));
  });
}

ByteRange FormulaReader::range_at(const MathBlock& block, int x, int y) const {
  const FlowItem& item = nearest_item(block, x, y);
  if (item.formula) return item.range;
  const size_t place = item.range.start + byte_at(item, x - item.x);
  return {place, place};
}

void FormulaReader::begin_selection(const MathBlock& block, int x, int y) {
  drag_origin = range_at(block, x, y);
  selection.reset();
  if (!drag_origin->is_empty()) selection = drag_origin;
}

void FormulaReader::extend_selection(const MathBlock& block, int x, int y) {
  if (!drag_origin) return;
  const ByteRange range = range_at(block, x, y);
  const ByteRange both{std::min(range.start, drag_origin->start),
                       std::max(range.end, drag_origin->end)};
  selection.reset();
  if (!both.is_empty()) selection = both;
}

std::vector<vantor::DeviceBounds> FormulaReader::selection_boxes(const MathBlock& block,
                                                                 int width) const {
  std::vector<vantor::DeviceBounds> boxes;
  if (!selection) return boxes;
  int line_above = 0;  // where it ends
  for (auto first = block.items.begin(); first != block.items.end();) {
    const auto end = std::find_if(first, block.items.end(),
                                  [&](auto& item) { return item.baseline != first->baseline; });
    int top = first->y;
    int bottom = line_above;
    for (auto item = first; item != end; ++item) {
      top = std::min(top, item->y);
      bottom = std::max(bottom, item->y + item->height);
    }
    // Where it goes on in the lines around, the whole width is marked, and what lies between.
    if (top < line_above || selection->start < first->range.start) top = line_above;
    const size_t line_end = std::prev(end)->range.end;
    int left = 0;
    int right = width;
    for (auto item = first; item != end; ++item) {
      const int from = item->x - sideways_offset(*item);
      if (selection->start >= item->range.start && selection->start < item->range.end)
        left = from + x_of(*item, selection->start - item->range.start);
      if (selection->end > item->range.start && selection->end <= item->range.end)
        right = from + x_of(*item, selection->end - item->range.start);
    }
    if (selection->start < line_end && selection->end > first->range.start)
      boxes.push_back({{left, top}, {right - left, bottom - top}});
    line_above = bottom;
    first = end;
  }
  return boxes;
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
