// A stretch of rows with formulas in it, laid out anew: text stays in its rows, with formulas on
// its base line, and those of their own stand in the middle of theirs.
#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "corvel/formulas/formula_cache.h"
#include "corvel/formulas/joined_rows.h"
#include "corvel/formulas/math_snapshot.h"

namespace corvel {

/// A formula, or text in one line. Places are device pixels from the block's upper left corner.
struct FlowItem {
  /// With both delimiters where it's a formula.
  std::string text;
  /// In the snapshot: the one that it begins in.
  size_t row = 0;
  ByteRange range;
  /// Null for text, which has its cells instead.
  std::shared_ptr<const Formula> formula;
  /// The formula's, as high as it has room.
  const FormulaImage* image = nullptr;
  headless::ScreenRow cells;
  int x = 0;
  int y = 0;
  int width = 0;
  int height = 0;
  /// Of its line.
  int baseline = 0;
};

struct MathBlock {
  /// Its rows, with a line feed where a line ends.
  std::string text;
  std::vector<FlowItem> items;
  /// Of the snapshot, without `end_row`.
  size_t first_row = 0;
  size_t end_row = 0;
  /// It's drawn in so many blank rows below its own; 0 for in their place.
  size_t rows_below = 0;
};

/// The formulas of a screen, whether they have pictures yet or not.
using Formulas = std::vector<std::shared_ptr<const Formula>>;

/// Where formulas find room. Those that don't stay text.
enum class Room : uint8_t {
  OwnRows,
  /// There are blank rows below it.
  Below,
};

/// The rows as far as they belong to formulas. None where no formula has a picture, or room. Adds
/// all formulas to `formulas`.
std::optional<MathBlock> layout_math_run(FormulaCache& cache, const MathSnapshot& snapshot,
                                         RowRange rows, Room room, Formulas& formulas);

/// The place between two characters that is nearest to `dx` pixels from the item's left edge, in
/// bytes of its text, and how many pixels that place is from there.
size_t byte_at(const FlowItem& text, int dx);
int x_of(const FlowItem& item, size_t byte);

}  // namespace corvel
