/*
 * Shares out free room along the flow: before and between several items, or before a single box.
 * Results may be negative where items stick out.
 */
#include "vantor/layout/alignment.h"

namespace vantor::layout {

Distribution distribute(AlignContent align, float free, int count, bool reversed) {
  const float items = static_cast<float>(count);
  switch (align) {
    case AlignContent::Start: return {reversed ? free : 0};
    case AlignContent::End: return {reversed ? 0 : free};
    case AlignContent::FlexStart:
    case AlignContent::Stretch: return {};
    case AlignContent::FlexEnd: return {free};
    case AlignContent::Center: return {free / 2};
    case AlignContent::SpaceBetween:
    case AlignContent::SpaceEvenly:
    case AlignContent::SpaceAround: break;
  }
  if (align == AlignContent::SpaceBetween) {
    // A single item has no gap to widen, and `items - 1` would be zero.
    if (free < 0 || count < 2) return {};
    return {0, free / (items - 1)};
  }
  // Items that stick out do so at the end.
  if (free < 0) return {reversed ? free : 0};
  if (count == 0) return {free / 2};
  // With 60 free and three items, space-evenly gives 15 everywhere, space-around 20 between and 10
  // at the ends. An empty line returned above, so this never divides by zero.
  const float between = free / (align == AlignContent::SpaceEvenly ? items + 1 : items);
  return {align == AlignContent::SpaceEvenly ? between : between / 2, between};
}

float part_before(AlignItems align, bool reversed) {
  switch (align) {
    case AlignItems::Start:
    case AlignItems::Baseline: return reversed ? 1 : 0;
    case AlignItems::End: return reversed ? 0 : 1;
    case AlignItems::FlexStart:
    case AlignItems::Stretch: return 0;
    case AlignItems::FlexEnd: return 1;
    case AlignItems::Center: return 0.5f;
  }
  return 0;
}

}  // namespace vantor::layout
