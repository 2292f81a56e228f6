// Which rows of a terminal hold formulas, and what takes their place.
#pragma once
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

/// Somebody types a command there, or did.
bool is_prompt(const MathRow& row);

}  // namespace corvel
