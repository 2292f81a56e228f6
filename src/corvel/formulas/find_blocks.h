// Which rows of a terminal hold formulas, and what takes their place.
#pragma once
#include <cstddef>
#include <vector>

#include "corvel/formulas/flow.h"

namespace corvel {

struct FoundMath {
  /// The lowest first.
  std::vector<MathBlock> blocks;
  /// To be held as long as the rows are shown.
  Formulas formulas;
};
FoundMath find_math_blocks(FormulaCache& cache, const MathSnapshot& snapshot);

/// Whether a dollar sign or a backslash is there at all.
bool may_have_math(const MathSnapshot& snapshot);

/// The first row below those that are looked through: where something is typed.
size_t scan_end_row(const MathSnapshot& snapshot);
/// Somebody types a command there, or did.
bool is_prompt(const MathRow& row);
/// Whether the row is no text of a program: no formula reaches across it.
bool is_excluded_row(const MathSnapshot& snapshot, size_t row);

}  // namespace corvel
