// The text of a screen in which formulas are looked for. Nothing is read that can't be drawn anew:
// links, coloured backgrounds, hidden text.
#pragma once
#include "corvel/formulas/lines_around.h"
#include "corvel/formulas/math_snapshot.h"
#include "corvel/screen/screen_canvas.h"

namespace corvel {

MathSnapshot take_snapshot(const headless::ScreenContent& content, const LinesAround& lines,
                           const FormulaLayout& layout);

}  // namespace corvel
