#include "vantor/layout/flex_line.h"

#include <algorithm>
#include <cmath>

namespace vantor::layout {
namespace {

/// One sharing of room: all items grow, or all shrink.
class Sharing {
 public:
  Sharing(std::span<FlexItem> items, float room) : items_(items), room_(room) {
    float wanted = 0;
    for (FlexItem& item : items) {
      item.main = item.limit(item.base);
      wanted += item.outer();
    }
    grows_ = wanted < room;
    for (FlexItem& item : items) {
      const bool past_limit = grows_ ? item.base > item.main : item.base < item.main;
      item.is_fixed = past_limit || !(factor(item) > 0);
    }
    first_free_ = free_room();
  }

  /// Shares what is free; answers whether an item hit a limit, so that the others share again.
  bool share() {
    float factors = 0, weights = 0;
    for (const FlexItem& item : items_) {
      if (item.is_fixed) continue;
      factors += factor(item);
      weights += weight(item);
    }
    if (!(weights > 0)) return false;
    float free = free_room();
    // Factors that add up to less than 1 take only that part of the room.
    const float part = first_free_ * factors;
    if (factors < 1 && std::abs(part) < std::abs(free)) free = part;

    const auto length = [&](const FlexItem& item) {
      return item.base + free * weight(item) / weights;
    };
    float excess = 0;  // what the limits add to the lengths
    for (FlexItem& item : items_) {
      if (item.is_fixed) continue;
      item.main = item.limit(length(item));
      excess += item.main - length(item);
    }
    bool any_fixed = false;
    for (FlexItem& item : items_) {
      if (item.is_fixed) continue;
      item.is_fixed =
          excess > 0 ? item.main > length(item) : excess < 0 && item.main < length(item);
      any_fixed |= item.is_fixed;
    }
    return any_fixed;
  }

 private:
  float factor(const FlexItem& item) const {
    return grows_ ? item.node->style.flex_grow : item.node->style.flex_shrink;
  }
  /// Large items give more.
  float weight(const FlexItem& item) const {
    return grows_ ? factor(item) : factor(item) * (item.base - item.frame);
  }
  float free_room() const {
    float free = room_;
    for (const FlexItem& item : items_) {
      free -= (item.is_fixed ? item.main : item.base) + item.margins();
    }
    return free;
  }

  std::span<FlexItem> items_;
  float room_;
  bool grows_ = false;
  float first_free_ = 0;
};

}  // namespace

float FlexLine::length(float gap) const {
  float length = items.empty() ? 0 : -gap;
  for (const FlexItem& item : items) length += item.outer() + gap;
  return length;
}

void share_length(std::span<FlexItem> items, float room) {
  Sharing sharing(items, room);
  while (sharing.share()) {
  }
}

}  // namespace vantor::layout
