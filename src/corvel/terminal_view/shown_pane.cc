#include "corvel/terminal_view/shown_pane.h"

#include <utility>

namespace corvel {

void ShownPane::show(ActivePane pane) {
  if (pane_ && pane_->glass == pane.glass) {
    pane.meta = pane_->meta;
  } else {
    std::optional<PaneScreen> known = history_.take(pane.glass);
    if (pane_) history_.keep(pane_->glass, std::move(screen_));
    screen_ = known ? *std::move(known) : PaneScreen(typesetting_);
    // What its program copied while nobody looked is old by now.
    (void)pane.terminal().events().take_clipboard();
  }
  pane_ = std::move(pane);
  screen_.formulas->terminal =
      std::shared_ptr<headless::Terminal>(pane_->glass, &pane_->terminal());
}

// ---- What has become of it ----

bool ShownPane::is_of(const PaneSlot& slot) const {
  const SlotState::Connected* session = slot.connected();
  return pane_ && session && session->brain == pane_->brain;
}

bool ShownPane::is_live() const {
  return is_of(connections_.current()) && pane_->still_attached();
}

bool ShownPane::has_ended() const {
  return is_of(connections_.current()) && pane_->glass->end_text();
}

bool ShownPane::comes_back_with(const PaneSlot& slot) const {
  if (!pane_ || slot.brain() != pane_->brain) return false;
  // A shell that had ended before the connection broke gives another reason, and doesn't come back.
  const std::optional<std::string> end = pane_->glass->end_text();
  return !end || *end == pane_->brain->connection->failure_text();
}

// ---- Its screen ----

bool ShownPane::is_at_live_bottom() const {
  return pane_->terminal().display_offset() == 0;
}

/// A pane that prints without end is looked at once for each frame, and not for each piece of
/// its output: it only hears that it was seen when the frame is made.
ShownPane::News ShownPane::look(Look when) {
  pane_->glass->note_seen();
  News news{.changes = pane_->glass->take_changes()};
  news.is_other_screen = (news.changes || when == Look::Always) && copy_screen();
  seen_by_next_frame_ = true;
  if (!news.is_other_screen) tell_that_it_was_seen();
  return news;
}

void ShownPane::look_for_frame() {
  pane_->glass->note_seen();
  copy_screen();
  tell_that_it_was_seen();
}

bool ShownPane::copy_screen() {
  const headless::Terminal::Lock terminal = pane_->terminal().lock();
  const bool changed = screen_.view->sync(*terminal);
  return screen_.formulas->read(*terminal, changed) || changed;
}

void ShownPane::tell_that_it_was_seen() {
  if (std::exchange(seen_by_next_frame_, false))
    pane_->wake->fire(headless::WakeSignal::Side::View);
}

}  // namespace corvel
