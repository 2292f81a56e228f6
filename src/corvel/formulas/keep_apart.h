// Formulas in lines right below each other don't touch: fractions would read like one tower.
#pragma once
#include <span>

#include "corvel/formulas/line_flow.h"

namespace corvel {

/// Makes those of the `spans` lower that touch another one, as `items` has them. True where they
/// are to be set anew.
bool keep_apart(std::span<const FlowItem> items, std::span<ShownSpan> spans,
                const MathSnapshot& snapshot);

}  // namespace corvel
