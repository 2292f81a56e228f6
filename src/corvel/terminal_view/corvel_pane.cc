// Which pane is shown, and keeping up with its screen.
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "corvel/settings/paused_tabs.h"
#include "corvel/terminal_view/corvel.h"
#include "corvel/terminal_view/stand_recorder.h"
#include "vantor/platform/key_present.h"

namespace corvel {

static constexpr char no_terminal[] = "Нет открытого терминала";

/// The brain of this machine that new terminals come from.
static SourceKind local_source(const std::vector<PoolEntry>& pool) {
  auto place = std::ranges::find_if(pool, [](const PoolEntry& entry) {
    return std::holds_alternative<headless::LocalMux>(entry.source);
  });
  return place == pool.end() ? headless::LocalMux{} : place->source;
}

Corvel::Corvel(Context& cx, Window& window, Start start)
    : config_dir_(std::move(start.config_dir)),
      profile_(std::move(start.profile)),
      focus_(cx.app().new_focus_handle()),
      activation_(window.observe_activation(cx.observer(
          [](Corvel& self, Window& window, Context& cx) { self.activation_changed(window, cx); }))),
      appearance_(window.observe_appearance(
          cx.observer([](Corvel&, Window&, Context& cx) { cx.notify(); }))),
      recorder_(open_stand_recorder()) {
  window.focus(focus_);
  base::Result<PoolConfig> pool = config_dir_ ? read_pool_file(*config_dir_) : PoolConfig{};
  if (!pool) pool = PoolConfig{};
  current_slot_ = slots_.seed(pool->entries, start.remembered ? start.remembered->binding.source
                                                              : local_source(pool->entries));
  if (start.remembered) {
    begin_resume(*std::move(start.remembered), window, cx);
  } else {
    notice_ = no_terminal;
  }
}

// ---- Showing a pane ----

void Corvel::apply(SessionEvent::TerminalOpened& opened, Window& window, Context& cx) {
  std::optional<uint64_t> request = opened.request;
  ActivePane pane(std::move(opened));
  if (!accepts(pane, request)) return;
  if (!request && active_ && active_->glass == pane.glass) {
    active_->row = std::move(pane.row);  // only its texts have changed
    return set_pane_title(window);
  }
  attach_to_pane(std::move(pane), window, cx);
  open_request_.finish();
  replay_queued_input(cx);
}

bool Corvel::accepts(const ActivePane& pane, std::optional<uint64_t> request) const {
  if (!pane.still_attached()) return false;
  if (!request && active_) return active_->glass == pane.glass && active_->epoch == pane.epoch;
  if (pending_resume_) {
    return !request && pane.glass->attached_stream() && pending_resume_->pane == pane.row.pane_id &&
           matches_live_session(*pending_resume_, *pane.brain);
  }
  return !request || open_request_.matches(request);
}

void Corvel::attach_to_pane(ActivePane pane, Window& window, Context& cx) {
  discard_selection();
  if (active_ && active_->glass == pane.glass) {
    pane.meta = active_->meta;
  } else {
    std::shared_ptr<ScreenViewState> screen = history_.take(pane.glass);
    if (active_) history_.keep(active_->glass, std::move(view_));
    view_ = std::move(screen);
    // What its program copied while nobody looked is old by now.
    (void)pane.terminal().events().take_clipboard();
  }
  active_ = std::move(pane);
  notice_.reset();
  composition_.clear();
  wheel_.clear();
  window.focus(focus_);
  set_pane_title(window);
  sync_screen_from_terminal(Sync::Always, cx);
  cx.notify();
}

void Corvel::set_pane_title(Window& window) {
  window.set_title(
      fmt::format("{} · {} — ondrel-corvel", current_slot().label, active_->row.title));
}

bool Corvel::can_use_terminal() const {
  if (!active_) return false;
  const SlotState::Connected* session = current_slot().connected();
  return can_type_into_pane({
      .pane_attached = active_->glass->attached_stream().has_value(),
      .connection_live = !active_->brain->connection->is_lost(),
      .connection_active = session && session->brain == active_->brain,
      .keyboard_taken = notice_.has_value(),
  });
}

// ---- Its screen ----

void Corvel::apply(SessionEvent::TerminalChanged&, Window&, Context& cx) {
  sync_screen_from_terminal(Sync::IfChanged, cx);
}

/// A pane that prints without end is looked at once for each frame, and not for each piece of
/// its output: it only hears that it was seen when the frame is made.
void Corvel::sync_screen_from_terminal(Sync when, Context& cx) {
  if (!shows_terminal()) return;
  active_->glass->note_seen();
  std::optional<headless::PaneChanges> changes = active_->glass->take_changes();
  bool is_other = (changes || when == Sync::Always) && view_->sync(*active_->terminal().lock());
  seen_by_next_frame_ = true;
  if (is_other) {
    vantor::key_present::mark_echo();
    if (recorder_) recorder_->scan(view_->content.rows);
    cx.notify();
  } else {
    tell_pane_that_it_was_seen();
  }
  if (!changes) return;
  if (auto copied = active_->terminal().events().take_clipboard()) {
    cx.app().write_to_clipboard(vantor::ClipboardItem::from_text(*std::move(copied)));
  }
  if (!changes->errors.empty()) show_notice(changes->errors.front().text(), cx);
}

void Corvel::tell_pane_that_it_was_seen() {
  if (active_ && std::exchange(seen_by_next_frame_, false))
    active_->wake->fire(headless::WakeSignal::Side::View);
}

// ---- Messages ----

void Corvel::show_notice(std::string text, Context& cx) {
  discard_selection();
  open_request_.clear();
  notice_ = std::move(text);
  cx.notify();
}

void Corvel::go_back_to_terminal(Window& window, Context& cx) {
  if (can_reconnect()) return reconnect(window, cx);
  if (!active_ || !active_->still_attached()) return;
  notice_.reset();
  sync_screen_from_terminal(Sync::Always, cx);
  cx.notify();
}

void Corvel::open_new_terminal(Window& window, Context& cx) {
  notice_.reset();
  active_.reset();
  open_request_.begin_new_terminal();
  if (!offer_command({FarCommand::Attach{}})) open_pool_connection(current_slot(), window, cx);
  cx.notify();
}

void Corvel::cancel_connection(Window&, Context& cx) {
  bool is_saved = save_last_active(headless::ServersList());
  leave_connection(
      is_saved ? no_terminal : "Не удалось сохранить выход. Проверьте доступ к профилю.", cx);
}

void Corvel::leave_connection(std::string text, Context& cx) {
  pending_resume_.reset();
  resume_deadline_ = {};
  current_slot().reset();
  active_.reset();
  remembered_.reset();
  show_notice(std::move(text), cx);
}

}  // namespace corvel
