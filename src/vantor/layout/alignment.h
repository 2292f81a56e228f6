// Where boxes stand in room that is larger or smaller than they are. Everything
// counts in the direction of flow; `reversed` says that it runs towards the top
// or the left, so that "start" and "flex-start" are different ends.
#pragma once
#include "vantor/layout/style.h"

namespace vantor::layout {

/// The room around the items of a line, the lines of a container or its tracks.
struct Distribution {
  float before = 0;   // the first
  float between = 0;  // each pair, besides the gap
};

/// `free` is below zero where the items stick out.
Distribution distribute(AlignContent align, float free, int count, bool reversed);

/// The part of the free room that lies before a single box.
float part_before(AlignItems align, bool reversed);

}  // namespace vantor::layout
