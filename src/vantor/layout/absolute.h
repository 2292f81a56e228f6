// Boxes that stand outside the flow, held by insets from their parent's edges.
#pragma once
#include "vantor/layout/engine.h"

namespace vantor::layout {

struct AbsolutePlace {
  Box area;   // that insets count from
  Box whole;  // the inside of the parent's border; a grid may name a smaller area
  // On an axis without insets a box stands where the flow would have put it: in
  // this room, with a part of what it leaves free before it.
  Box flow;
  float free_before_x = 0, free_before_y = 0;
};

/// The inside of a parent's border and scrollbars.
Box absolute_area(const Node& parent, float width, float height);

void place_absolute(Engine& engine, const Node& parent, Node& child, const AbsolutePlace& place);

}  // namespace vantor::layout
