// Paints a terminal's screen. The window puts the canvas into its tree of elements:
//
//   vantor::canvas(
//       [screen = ScreenCanvas{metrics, view_}](const Bounds&, Window& window, App& app) mutable {
//         screen.prepaint(window, app);
//         return std::move(screen);
//       },
//       [](const Bounds& bounds, ScreenCanvas& screen, Window& window, App& app) {
//         screen.paint(bounds, window, app);
//       }).size_full()
#pragma once
#include <functional>
#include <memory>
#include <optional>

#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/screen_view_state.h"
#include "vantor/window/window.h"

namespace corvel {

class ScreenPainter;

/// What formulas that are drawn over the text have to match.
struct FormulaLayout {
  ScreenColors colors;
  CellMetrics metrics;
  /// Device pixels from the top of a row to the line that its text stands on.
  int base_line = 0;

  friend bool operator==(const FormulaLayout&, const FormulaLayout&) = default;
};
/// None while the text itself is wanted: marked as a block, whose columns only lie below each other
/// in their cells.
std::optional<FormulaLayout> terminal_prepaint(const CellMetrics& metrics,
                                               const ScreenViewState& view, vantor::Window& window);

/// Draws formulas in place of their text.
class FormulaLayer {
 public:
  virtual ~FormulaLayer() = default;
  /// Decides what is drawn; nothing without a layout.
  virtual void prepare_frame(std::shared_ptr<const ScreenViewState> view,
                             const std::optional<FormulaLayout>& layout, vantor::Window& window,
                             vantor::App& app) = 0;
  virtual void paint(ScreenPainter& painter, vantor::Window& window, vantor::App& app) = 0;
};

struct ScreenCanvas {
  CellMetrics metrics;
  std::shared_ptr<ScreenViewState> view;
  /// The caret glides to its new place.
  bool smooth_caret = true;
  /// May be null.
  std::shared_ptr<FormulaLayer> formulas;
  /// Called once the screen is painted.
  std::function<void(vantor::Window&, vantor::App&)> painted;

  void prepaint(vantor::Window& window, vantor::App& app);
  void paint(const vantor::Bounds& bounds, vantor::Window& window, vantor::App& app);
};

/// The background alone, while no terminal is shown.
void paint_empty_terminal(const CellMetrics& metrics, const vantor::Bounds& bounds,
                          vantor::Window& window);

/// The settings' preview: the start of the view's first row, in the middle of `bounds`. The caret
/// has a place for each way to move, so that choosing one shows it.
void paint_terminal_preview(ScreenViewState& view, const CellMetrics& metrics, bool smooth_caret,
                            const vantor::Bounds& bounds, vantor::Window& window, vantor::App& app);

}  // namespace corvel
