/*
 * Moves the screens of left panes into a queue and out again: keep() adds at the back, take()
 * removes what it hands out.
 */
#include "corvel/terminal_view/screen_history.h"

#include <algorithm>

namespace corvel {

void ScreenHistory::keep(const std::shared_ptr<headless::GlassPane>& pane, PaneScreen screen) {
  screen.view->reset();
  std::erase_if(entries_, [&](const Entry& entry) {
    auto known = entry.pane.lock();
    return !known || known == pane;
  });
  // Comes after the erasing, so that a dead or repeated entry doesn't cost a living one its place.
  if (entries_.size() == most) entries_.pop_front();
  entries_.push_back({pane, std::move(screen)});
}

std::optional<PaneScreen> ScreenHistory::take(const std::shared_ptr<headless::GlassPane>& pane) {
  auto place =
      std::ranges::find_if(entries_, [&](const Entry& e) { return e.pane.lock() == pane; });
  if (place == entries_.end()) return std::nullopt;
  PaneScreen screen = std::move(place->screen);
  entries_.erase(place);
  return screen;
}

}  // namespace corvel
