// Somebody who reads the lowest formulas of a screen: where they are in a block that is taller than
// its rows, what they have selected, and whether they want to see the source instead.
#pragma once
#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

#include "corvel/formulas/flow.h"
#include "vantor/values/geometry.h"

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
  /// Never empty.
  std::optional<ByteRange> selection;
  /// What was pressed, while the button is held.
  std::optional<ByteRange> drag_origin;
  /// So many lines above the view belong to what is read.
  size_t wanted_rows = 0;

  /// Back to the end, where new lines appear.
  void leave() { *this = {.shows_source = shows_source}; }
  bool is_reading() const { return place || sideways || selection || drag_origin; }

  /// How much of the block lies above what is seen: from 0 to `most`.
  int scroll_offset(const MathBlock& block, int most) const;
  void scroll_to(const MathBlock& block, int offset);
  int sideways_offset(const FlowItem& item) const;

  /// Lines were added in front of the block's text.
  void shift_source_offsets(size_t bytes);

  /// At a place in the block, in device pixels. Text is selected from one place between its
  /// characters to another, a formula as a whole.
  void begin_selection(const MathBlock& block, int x, int y);
  void extend_selection(const MathBlock& block, int x, int y);
  /// The whole text where nothing is selected.
  std::string_view selected_source_text(std::string_view text) const;
  /// What is marked of the block, line by line; `width` is that of its rows.
  std::vector<vantor::DeviceBounds> selection_boxes(const MathBlock& block, int width) const;

 private:
  ByteRange range_at(const MathBlock& block, int x, int y) const;
};

}  // namespace corvel
