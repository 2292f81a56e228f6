// The card at the top of the terminal that tells of a drop: what would be copied and where, how far
// the copy is, and how it ended.
#pragma once
#include "corvel/file_drop/file_drop.h"
#include "corvel/screen/cell_metrics.h"
#include "vantor/window/element.h"
#include "vantor/window/window.h"

namespace corvel {

vantor::AnyElement drop_card(const DropHint& hint, const CellMetrics& metrics,
                             vantor::Window& window);

}  // namespace corvel
