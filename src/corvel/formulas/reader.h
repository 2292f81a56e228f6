// Somebody who reads the lowest formulas of a screen: where they are in a block that is taller than
// its rows, and whether they want to see the source instead.
#pragma once
#include <cstddef>
#include <optional>

#include "corvel/formulas/flow.h"

namespace corvel {

struct FormulaReader {
  /// A place in the source, so that it stays when the block is laid out anew.
  struct Place {
    size_t source = 0;
    /// From the item that holds it, in device pixels.
    int pixels = 0;
  };

  /// The text is shown as it is.
  bool shows_source = false;
  /// At the top of what is seen. None for the end of the block.
  std::optional<Place> place;
  /// How far a formula that is too wide was moved to the left.
  std::optional<Place> sideways;
  /// So many lines above the view belong to what is read.
  size_t wanted_rows = 0;

  /// Back to the end, where new lines appear.
  void leave() { *this = {.shows_source = shows_source}; }
  bool is_reading() const { return place || sideways; }

  /// How much of the block lies above what is seen: from 0 to `most`.
  int scroll_offset(const MathBlock& block, int most) const;
  void scroll_to(const MathBlock& block, int offset);
  int sideways_offset(const FlowItem& item) const;

  /// Lines were added in front of the block's text.
  void shift_source_offsets(size_t bytes);
};

}  // namespace corvel
