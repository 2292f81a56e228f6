// The screens of the panes that a window has shown last. Whoever goes back to a pane that is
// still at hand finds its rows as they were drawn.
#pragma once
#include <cstddef>
#include <deque>
#include <memory>
#include <utility>

#include "corvel/screen/screen_view_state.h"
#include "headless/terminal/glass_pane.h"

namespace corvel {

class ScreenHistory {
 public:
  /// Keeps the screen of a pane that is left, for as long as it is among the last five.
  void keep(const std::shared_ptr<headless::GlassPane>& pane,
            std::shared_ptr<ScreenViewState> screen);
  /// The pane's screen, or a fresh one.
  std::shared_ptr<ScreenViewState> take(const std::shared_ptr<headless::GlassPane>& pane);

 private:
  static constexpr size_t most = 5;

  struct Entry {
    std::weak_ptr<headless::GlassPane> pane;
    std::shared_ptr<ScreenViewState> screen;
  };
  std::deque<Entry> entries_;  // the oldest first
};

}  // namespace corvel
