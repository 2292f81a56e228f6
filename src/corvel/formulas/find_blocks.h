// Finds the rows of a terminal that hold formulas, and lays out what takes their place. Rows that
// are no text of a program are left out here: prompts, frames, and the place where one types.
#pragma once
#include <vector>

#include "corvel/formulas/flow.h"

namespace corvel {

struct FoundMath {
  /// The lowest first.
  std::vector<MathBlock> blocks;
  /// Keeps their pictures as long as the rows are shown.
  Formulas formulas;
};
FoundMath find_math_blocks(FormulaCache& cache, const MathSnapshot& snapshot);

}  // namespace corvel
