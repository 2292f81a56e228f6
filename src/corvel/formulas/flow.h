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
  /// What was printed; a formula with both delimiters.
  std::string text;
  /// The row of the snapshot in which it begins.
  size_t row = 0;
  /// The place in the block's text.
  ByteRange range;
  /// Null for text, which has its cells instead.
  std::shared_ptr<const Formula> formula;
  /// The one of the formula's pictures that has room here.
  const FormulaImage* image = nullptr;
  headless::ScreenRow cells;
  int x = 0;
  int y = 0;
  int width = 0;
  int height = 0;
  /// The line that the text beside it stands on.
  int baseline = 0;
};

struct MathBlock {
  /// What its rows say, with a line feed where a line ends.
  std::string text;
  std::vector<FlowItem> items;
  /// The rows of the snapshot that it takes the place of, up to but without `end_row`.
  size_t first_row = 0;
  size_t end_row = 0;
  /// How many blank rows below its own it's drawn in; 0 if it takes the place of its own.
  size_t rows_below = 0;
};

/// The formulas of a screen, whether they have pictures yet or not.
using Formulas = std::vector<std::shared_ptr<const Formula>>;

/// The rows in which formulas may be drawn. Those that need more stay text.
enum class Room : uint8_t {
  /// Those of their source, and a blank one beside them.
  OwnRows,
  /// Any number of blank rows below.
  Below,
};

/// Lays out the paragraphs with formulas among these rows. None where no formula has a picture, or
/// room. Adds all formulas to `formulas`.
std::optional<MathBlock> layout_math_run(FormulaCache& cache, const MathSnapshot& snapshot,
                                         RowRange rows, Room room, Formulas& formulas);

/// The place between two characters that is nearest to `dx` pixels from the item's left edge, in
/// bytes of its text, and how many pixels that place is from there.
size_t byte_at(const FlowItem& text, int dx);
int x_of(const FlowItem& item, size_t byte);

}  // namespace corvel
