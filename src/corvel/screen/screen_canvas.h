// Paints a terminal's screen. The window puts the canvas into its tree of elements:
//
//   vantor::canvas([screen = ScreenCanvas{metrics, view_}](const Bounds& bounds, Window& window,
//                                                           App& app) mutable {
//     screen.paint(bounds, window, app);
//   }).size_full()
#pragma once
#include <functional>
#include <memory>
#include <optional>

#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/screen_view_state.h"
#include "vantor/window/window.h"

namespace corvel {

/// What formulas that are drawn over the text have to match.
struct FormulaGround {
  ScreenColors colors;
  const vantor::Font& font;
  float font_size = 0;
  /// Of all cells together. Logical pixels, like the rest.
  vantor::Bounds grid;
  float cell_width = 0;
  float row_height = 0;
};

struct ScreenCanvas {
  CellMetrics metrics;
  std::shared_ptr<ScreenViewState> view;
  /// The caret glides to its new place.
  bool smooth_caret = true;
  /// Paints formulas in place of their text. Not called while the text itself is wanted:
  /// selected, pointed at, or scrolled back to.
  std::function<void(const FormulaGround&, vantor::Window&, vantor::App&)> paint_formulas;
  /// Called once the screen is painted.
  std::function<void(vantor::Window&, vantor::App&)> painted;

  void paint(const vantor::Bounds& bounds, vantor::Window& window, vantor::App& app);
};

/// Where no terminal is shown: its background alone.
void paint_empty_terminal(const CellMetrics& metrics, const vantor::Bounds& bounds,
                          vantor::Window& window);

/// For the settings: the start of the view's first row, in the middle of `bounds`. The caret
/// has a place for each way to move, so that choosing one shows it.
void paint_terminal_preview(ScreenViewState& view, const CellMetrics& metrics, bool smooth_caret,
                            const vantor::Bounds& bounds, vantor::Window& window, vantor::App& app);

}  // namespace corvel
