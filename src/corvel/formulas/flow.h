// A stretch of rows with formulas in it, laid out anew: the text stands in its cells, formulas on
// its base line, and those of their own in the middle of a line of their own.
#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/formulas/formula_cache.h"
#include "corvel/formulas/math_snapshot.h"

namespace corvel {

/// Bytes of a text, without `end`.
struct ByteRange {
  size_t start = 0;
  size_t end = 0;
  friend bool operator==(const ByteRange&, const ByteRange&) = default;
};

/// A formula, or text in one line. Places are device pixels from the block's upper left corner.
struct FlowItem {
  /// With both delimiters where it's a formula.
  std::string text;
  /// In the snapshot: the one that it begins in.
  size_t row = 0;
  ByteRange range;
  /// Null for text.
  std::shared_ptr<const Formula> formula;
  /// Text that can be drawn cell by cell.
  bool is_plain_cells = false;
  int x = 0;
  int y = 0;
  int width = 0;
  int height = 0;
  /// Of its line.
  int baseline = 0;
};

/// Where a block is drawn.
struct BlockPlacement {
  /// In so many blank rows below its own; 0 for in their place.
  size_t rows_below = 0;
  friend bool operator==(const BlockPlacement&, const BlockPlacement&) = default;
};

struct MathBlock {
  BlockPlacement placement;
  /// Its rows, with a line feed where a line ends.
  std::string text;
  std::vector<FlowItem> items;
  /// Of the snapshot, without `end_row`.
  size_t first_row = 0;
  size_t end_row = 0;
  int height = 0;
};

/// The formulas of a screen, whether they have pictures yet or not.
using Formulas = std::vector<std::shared_ptr<const Formula>>;

/// The rows from `first` to `end` as far as they belong to formulas, for a block of that width.
/// None where no formula has a picture. Adds all formulas to `formulas`.
std::optional<MathBlock> layout_math_run(FormulaCache& cache, const MathSnapshot& snapshot,
                                         size_t first, size_t end, uint32_t width,
                                         Formulas& formulas);

/// What of the block's text lies `dx` pixels right of the item's left edge: a character, or the
/// whole formula.
std::optional<ByteRange> source_range_at(const FlowItem& item, int dx);

/// Every character has a cell of its own, so that the text can be drawn cell by cell.
bool is_plain_cell_text(std::string_view text);

}  // namespace corvel
