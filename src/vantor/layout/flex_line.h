// The items of a flex container, and how those on one line share its length.
// "Main" is the axis that items follow, "cross" the other one; positions and
// margins count in the direction of flow.
#pragma once
#include <span>

#include "vantor/layout/node.h"
#include "vantor/layout/resolved_box.h"

namespace vantor::layout {

struct FlexItem {
  Node* node = nullptr;
  ResolvedBox box;
  AlignItems align = AlignItems::Stretch;

  // Margins. Unknown: automatic.
  float before = 0, after = 0;
  float cross_before = 0, cross_after = 0;

  float base = 0;   // the length that growing and shrinking start from
  float frame = 0;  // the part of it that is padding and border
  float min = 0;
  float max = unknown;    // unknown: no limit
  bool is_fixed = false;  // while others still share

  float main = 0, main_at = 0;
  float cross = 0, cross_at = 0;
  float whole_height = unknown;  // what its children take percentages of
  float text_at = unknown;       // in its outer cross size, if it lines up by its text

  float margins() const { return known_or(before, 0) + known_or(after, 0); }
  float cross_margins() const { return known_or(cross_before, 0) + known_or(cross_after, 0); }
  bool has_cross_margins() const { return known(cross_before) && known(cross_after); }
  float outer() const { return main + margins(); }
  float outer_cross() const { return cross + cross_margins(); }
  float limit(float length) const {
    if (length > max) length = max;
    return length < min ? min : length;
  }
};

struct FlexLine {
  std::span<FlexItem> items;
  float cross = 0;
  float text_at = 0;  // where items line up by their text

  float length(float gap) const;
};

/// Grows or shrinks items until they fill `room`, as far as they may.
void share_length(std::span<FlexItem> items, float room);

}  // namespace vantor::layout
