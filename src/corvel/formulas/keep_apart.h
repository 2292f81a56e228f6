// Formulas in lines right below each other don't touch: fractions would read like one tower.
#pragma once
#include <span>

#include "corvel/formulas/line_flow.h"

namespace corvel {

/// Gives those of the `spans` smaller pictures that touch another one, as `items` has them. True
/// where they are to be set anew; false also while these pictures aren't there yet.
bool keep_apart(std::span<const FlowItem> items, std::span<ShownSpan> spans, FormulaCache& cache,
                const MathSnapshot& snapshot, Formulas& formulas);

}  // namespace corvel
