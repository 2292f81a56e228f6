// The card at the top of the terminal that tells of a drop: what would be copied and where, how far
// the copy is, and how it ended.
#pragma once
#include "corvel/file_drop/file_drop.h"
#include "corvel/screen/cell_metrics.h"
#include "vantor/window/element.h"
#include "vantor/window/window.h"

namespace corvel {

/// Where a card over the terminal lies in its window, in logical pixels.
struct CardPlace {
  float left = 0;
  float top = 0;
  float width = 0;
};
CardPlace card_over_terminal(const CellMetrics& metrics);

vantor::AnyElement drop_card(const DropHint& hint, const CellMetrics& metrics,
                             vantor::Window& window);

}  // namespace corvel
