// The text of a screen in which formulas are looked for. Nothing is read that can't be drawn anew:
// links, coloured backgrounds, hidden text.
#pragma once
#include "corvel/formulas/history_above.h"
#include "corvel/formulas/math_snapshot.h"
#include "corvel/screen/screen_canvas.h"

namespace corvel {

/// `wanted` lines above the view belong to it, as far as there are so many. With 0 these are the
/// ones in which a formula begins that ends in the view.
MathSnapshot take_snapshot(const headless::ScreenContent& content, const HistoryAbove& history,
                           const FormulaLayout& layout, size_t wanted);

}  // namespace corvel
