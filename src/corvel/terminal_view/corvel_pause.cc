// Pausing tabs, and the brain's session as a whole, which says which tabs there are.
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

// ---- The user pauses and resumes ----

void Corvel::toggle_pause(const vantor::KeyPress&, Window&, Context& cx) {
  const bool is_under_way = pause_request_ && typing_.matches(pause_request_);
  if (!is_under_way) take_step(PauseToggle{}, cx);
}

void Corvel::resume_before_input(Context& cx) {
  const PaneSlot& slot = connections_.current();
  if (!is_paused(shown_->row) || !pauses_.resume(slot, shown_->row)) return;
  note_pauses(cx);
  flash_notice("Вкладка возобновлена", cx);
}

void Corvel::resume_all_tabs(Context& cx) {
  if (!pauses_.resume_all(connections_.slots())) return;
  note_pauses(cx);
  flash_notice("Все вкладки возобновлены", cx);
}

bool Corvel::is_paused(const JumpEntry& entry) const {
  const PaneSlot* slot = connections_.find(entry.connection);
  return slot && pauses_.is_paused(*slot, entry.row);
}

bool Corvel::is_paused(const ProjectedRow& pane) const {
  return pauses_.is_paused(connections_.current(), pane);
}

static std::string_view notice_of(SessionEvent::PauseResult result) {
  switch (result) {
    case SessionEvent::PauseResult::None: return "";
    case SessionEvent::PauseResult::Paused: return "Вкладка на паузе";
    case SessionEvent::PauseResult::Resumed: return "Вкладка возобновлена";
    case SessionEvent::PauseResult::LastActiveTab:
      return "Нельзя поставить последнюю активную вкладку на паузу";
    case SessionEvent::PauseResult::AllResumed: return "Все вкладки возобновлены";
  }
  return "";
}

void Corvel::apply(PaneSlot& slot, SessionEvent::PauseToggled& toggled, Context& cx) {
  if (pauses_.replace(slot, toggled)) note_pauses(cx);
  std::string_view notice = notice_of(toggled.result);
  if (!notice.empty()) flash_notice(std::string(notice), cx);
  if (!toggled.request || !typing_.matches(toggled.request)) return;
  using enum SessionEvent::PauseResult;
  if (toggled.result == Resumed) {
    typing_.arrive(shown_->key().pane, true, cx.app().now());
    replay_queued_input(cx);
  } else if (toggled.result != Paused) {  // after a pause the next pane is on its way
    give_up_choice(std::string(notice), cx);
  }
}

void Corvel::pause_over_servers(Context& cx) {
  PaneSlot& slot = connections_.current();
  Pauses::Toggled toggled = pauses_.toggle(connections_.slots(), slot, shown_->row);
  note_pauses(cx);
  flash_notice(std::string(notice_of(toggled.result)), cx);
  if (toggled.next) open_pane_of(*std::move(toggled.next), cx);
}

// ---- The session as a whole ----

/// Asks the worker to tell of all panes from now on, and not only of the one that is shown.
void Corvel::follow_session(const PaneSlot& slot) {
  FarCommand::SetPaused paused = pauses_.paused_in(slot);
  if (!paused.tab_ids.empty() || !paused.space_ids.empty())
    Connections::send_to(slot, {std::move(paused)});
  Connections::send_to(slot, {FarCommand::Refresh{}});
}

void Corvel::note_pauses(Context& cx) {
  palette_news_.tell_servers();
  status_.count_pauses(cx);
}

}  // namespace corvel
