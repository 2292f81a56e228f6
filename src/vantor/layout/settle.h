// The last step: every size is final from the root down.
#pragma once
#include "vantor/layout/engine.h"

namespace vantor::layout {

/// Places all below a node whose own box and `given` are final, and puts every
/// box on whole pixels.
void settle(Engine& engine, Node& node, float parent_x = 0, float parent_y = 0);

}  // namespace vantor::layout
