// A terminal and its formulas without a window, for tests: output goes in, and what stands where
// comes out. Each cell has 10 by 20 pixels.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/formulas/formula_screen.h"
#include "corvel/screen/screen_view_state.h"

namespace corvel {

class FormulaDesk {
 public:
  FormulaDesk(int columns, int rows);

  /// Prints, and shows what has come of it. A line feed also returns to the first column.
  void print(std::string_view output);
  /// The next frame. All formulas have their pictures in it: 10 pixels wide for each character of
  /// the source, and 16 high. Each "\frac" makes them 20 higher, and 4 within a line.
  void show();

  /// Turns the wheel: back into the history for more than 0.
  void scroll(int lines);

  /// The blocks in view, the lowest first.
  const std::vector<FormulaPlacement>& blocks() const { return frame.blocks; }
  /// What is seen of them, a line for each item: "120,40 text", and "[x]"
  /// for a formula.
  std::string seen() const;
  /// How many formulas are seen.
  size_t formulas() const;

  /// In logical pixels, from the first cell.
  std::optional<PointedText> point_at(vantor::Point point) const;

  /// Called after each frame: new pictures come with the next one.
  std::function<void()> on_frame;
  /// Makes the pictures, if it's set.
  std::function<std::optional<FormulaImage>(const FormulaKey&)> draw;

  std::unique_ptr<headless::Terminal> terminal;
  ScreenViewState view;
  FormulaScreen screen;
  FormulaCache cache;
  FormulaLayout layout;
  FormulaFrame frame;
  /// So many formulas were typeset.
  int typeset = 0;
};

}  // namespace corvel
