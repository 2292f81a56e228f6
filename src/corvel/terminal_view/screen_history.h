// The screens of the panes that a window has shown last. Whoever goes back to a pane that is
// still at hand finds its rows and formulas as they were drawn.
#pragma once
#include <cstddef>
#include <deque>
#include <memory>
#include <optional>
#include <utility>

#include "corvel/formulas/view/formula_overlay.h"
#include "corvel/screen/screen_view_state.h"
#include "headless/terminal/glass_pane.h"

namespace corvel {

/// What a window keeps of a pane: its rows as they are drawn, and the formulas over them.
struct PaneScreen {
  explicit PaneScreen(std::shared_ptr<Typesetting> typesetting)
      : formulas(std::make_shared<FormulaOverlay>(std::move(typesetting))) {}

  std::shared_ptr<ScreenViewState> view = std::make_shared<ScreenViewState>();
  std::shared_ptr<FormulaOverlay> formulas;
};

class ScreenHistory {
 public:
  /// Keeps the screen of a pane that is left, for as long as it is among the last five.
  void keep(const std::shared_ptr<headless::GlassPane>& pane, PaneScreen screen);
  /// The screen of a pane that is shown again; none where it wasn't kept.
  std::optional<PaneScreen> take(const std::shared_ptr<headless::GlassPane>& pane);

 private:
  static constexpr size_t most = 5;

  struct Entry {
    std::weak_ptr<headless::GlassPane> pane;
    PaneScreen screen;
  };
  std::deque<Entry> entries_;  // the oldest first
};

}  // namespace corvel
