// What workers and their sessions tell.
#include <utility>

#include "corvel/connect/headless_worker.h"
#include "corvel/servers/source.h"
#include "corvel/terminal_view/corvel.h"
#include "corvel/terminal_view/relay.h"
#include "headless/mux/resend_store.h"

namespace corvel {

// ---- The way of events ----

template <class Event>
vantor::TaskHandle<void> Corvel::relay_events(const PaneSlot& slot, base::Receiver<Event> events,
                                              void (Corvel::*take)(PaneSlot&, Event, Window&,
                                                                   Context&),
                                              Window& window, Context& cx) {
  auto to_slot = [id = slot.id, worker = slot.past_workers, take](Corvel& self, Event event,
                                                                  Window& window, Context& cx) {
    PaneSlot& slot = *self.connections_.find(id);
    if (slot.past_workers != worker) return false;
    const bool was_behind = self.palette_.is_behind();
    const SeenRows rows = self.rows_in_front();
    (self.*take)(slot, std::move(event), window, cx);
    if (was_behind && self.palette_.is_open()) self.bring_palette_back(cx);
    if (self.rows_in_front() != rows) self.aim_.expect_change();
    return slot.past_workers == worker;
  };
  return relay(std::move(events), *this, window, cx, to_slot);
}

void Corvel::follow_worker(PaneSlot& slot, WorkerHandle worker, Window& window, Context& cx) {
  base::Receiver<WorkerEvent> events = connections_.follow(slot, std::move(worker));
  slot.worker_events = relay_events(slot, std::move(events), &Corvel::on_worker_event, window, cx);
}

void Corvel::set_names(ConnectionNames names, Context& cx) {
  connections_.set_names(std::move(names));
  palette_news_.tell_servers();
  cx.notify();
}

void Corvel::open_server(ServerChoice server, Window& window, Context& cx) {
  PaneSlot& slot = connections_.current();
  if (auto* known = std::get_if<PoolEntry>(&server)) {
    if (!known->label.empty()) connections_.label(slot, std::move(known->label));
    return open_connection(slot, window, cx);
  }
  auto* invitation = std::get_if<headless::PairingInvitation>(&server);
  connections_.label(slot, invitation->dial);
  message_.wait("Подключение…");
  follow_worker(slot, spawn_pairing_worker(std::move(*invitation), config_dir_.value_or("")),
                window, cx);
}

void Corvel::open_connection(PaneSlot& slot, Window& window, Context& cx) {
  base::Result<WorkerHandle> worker = connections_.open_worker(slot);
  if (!worker) {
    connections_.fail(slot, worker.error().text);
    return put_message(std::move(worker.error().text), cx);
  }
  message_.wait("Подключение…");
  follow_worker(slot, *std::move(worker), window, cx);
  cx.notify();
}

// ---- What a worker tells until its session runs ----

void Corvel::on_worker_event(PaneSlot& slot, WorkerEvent event, Window& window, Context& cx) {
  std::visit([&](auto& what) { apply(slot, std::move(what), window, cx); }, event.what);
  palette_.follow_servers(window, cx);
}

void Corvel::apply(PaneSlot& slot, WorkerEvent::Status status, Window&, Context& cx) {
  const bool is_current = connections_.is_current(slot);
  if (is_current && memory_.is_awaiting()) return fail_resume(cx);
  const bool was_connected = slot.connected();
  const bool is_lost = was_connected || slot.is_listed;  // a first try that fails is no loss
  const bool may_return = shown_.comes_back_with(slot);
  take_back_typed(slot, was_connected && may_return, status.commands, cx);
  slot.state = SlotState::Connecting{status.text, slot.brain()};
  if (was_connected) note_reach(cx);
  // Where neither a terminal nor the palette is there, the user waits for a new terminal. The next
  // connection brings it, so nothing is lost.
  if (is_lost && (shown_ || palette_.palette())) {
    const bool is_awaited = next_.server() == slot.id;
    const bool is_missed =
        typing_.awaits_another() && is_awaited && !may_return && !palette_.is_behind();
    if (is_awaited) typing_.lose_server(slot.id, may_return, cx.app().now());
    if (palette_.palette()) tell_palette_of_loss(slot, status.text, was_connected, cx);
    if (is_missed) show_error(status.text, cx, Typing::By::List, slot.id);
  }
  if (!is_current) return;
  if (message_.is_waiting()) message_.wait(std::move(status.text));
  cx.notify();
}

void Corvel::apply(PaneSlot& slot, WorkerEvent::Attached attached, Window& window, Context& cx) {
  // While the shown terminal's server was away, the palette has turned to another one. Now it turns
  // back.
  const bool is_back = !slot.connected() && shown_.comes_back_with(slot) &&
                       next_.server() == connections_.current().id;
  if (is_back && palette_.is_open() && palette_.palette()->is_ready())
    connections_.make_current(slot);
  bool is_current = connections_.is_current(slot);
  if (is_current && memory_.is_awaiting() && !memory_.is_awaited(*attached.brain))
    return fail_resume(cx);
  base::Receiver<SessionEvent> events = connections_.attach(slot, std::move(attached));
  // Before the session's events are read: the first may tell the palette why there is no terminal,
  // and this would take that text away again.
  if (Palette* palette = palette_.palette()) {
    palette->note_connected(slot.id);
    if (is_current && palette_.is_open()) typing_.change_list(cx.app().now());
    is_current ? palette_news_.tell_server() : palette_news_.tell_servers();
    cx.notify();
  }
  slot.session_events = relay_events(slot, std::move(events), &Corvel::on_event, window, cx);
  follow_session(slot);
  note_reach(cx);
  if (is_current) machines_.follow_connection(cx);
  if (!is_current) return;
  if (machines_.is_visit()) return cx.notify();  // the list opens once its sessions are known
  if (message_.is_waiting() && !memory_.is_awaiting()) message_.close();
  if (typing_.awaits_new_terminal()) {
    send({FarCommand::Attach{}}, cx);
  } else if (!shown_ && !memory_.is_awaiting() && !front() && !palette_.palette()) {
    open_list_of_server(window, cx);
  }
  cx.notify();
}

void Corvel::apply(PaneSlot& slot, WorkerEvent::Failed failed, Window& window, Context& cx) {
  const bool is_current = connections_.is_current(slot);
  if (is_current && memory_.is_awaiting()) return fail_resume(cx);
  const bool was_there = slot.is_listed;
  take_back_typed(slot, shown_.is_of(slot), failed.commands, cx);
  connections_.fail(slot, failed.text);
  note_reach(cx);
  if (is_current && !shown_ && machines_.go_back(failed.text)) return;
  const bool is_awaited = next_.server() == slot.id;
  if (is_awaited) typing_.lose_server(slot.id, is_current && may_return(), cx.app().now());
  if (is_current && is_awaited && comes_back_upgraded(window, cx)) return;
  if (palette_.palette()) {
    tell_palette_of_loss(slot, failed.text, was_there, cx);
  } else if (is_awaited) {
    // Nothing else on the page would say which server it is.
    if (failed.text.starts_with(brain_not_running))
      failed.text = slot.label + " · " + std::move(failed.text);
    is_current ? put_message(std::move(failed.text), cx)
               : show_error(std::move(failed.text), cx, Typing::By::List, slot.id);
  }
  if (was_there) list_again(slot, window, cx);
}

/// A brain that is being upgraded is there again at once, with its terminals. Whoever works in one
/// of them is back there without being asked.
bool Corvel::comes_back_upgraded(Window& window, Context& cx) {
  const bool is_there_again = shown_ && shown_->brain->connection->is_upgrading();
  if (!is_there_again || front() || way_back() == WayBack::None) return false;
  reconnect(Typing::By::UnexpectedList, window, cx);
  return true;
}

/// What the user has chosen doesn't come, and they stay in the shown terminal.
void Corvel::give_up_choice(std::string why, Context& cx) {
  typing_.stay(shown_->key().pane, std::move(why), cx.app().now());
  cx.notify();
}

void Corvel::tell_lost_input(Context& cx) {
  if (message_.is_waiting()) return;  // it makes way for something that can tell it
  if (!typing_.take_untold_loss()) return;
  if (palette_.is_open()) return palette_.palette()->note_lost_input();
  if (typing_.has_lost()) return;  // the terminal has a notice, or the message in its place
  if (message_.is_open()) return message_.note_lost_input();
  flash_notice(with_lost_input(status_.flashed().value_or("")), cx);
}

/// Keys that the worker hadn't sent when the connection broke wait for the shown terminal to come
/// back, before all that was typed later. Of those that it had sent, and the brain hasn't
/// confirmed, nobody knows whether they arrived: the user reads that they may be lost.
void Corvel::take_back_typed(const PaneSlot& slot, bool was_shown,
                             const base::Receiver<FarCommand>& commands, Context& cx) {
  std::vector<InputItem> typed;
  while (commands) {
    auto command = commands.try_recv();
    if (!command) break;
    auto* input = std::get_if<FarCommand::Input>(&command->what);
    if (!input) continue;
    if (was_shown && input->origin == shown_->key() && !typing_.awaits_another()) {
      typed.push_back(TypedInput{std::move(input->bytes)});
    } else {
      typing_.lose_in(input->origin.pane, {});
    }
  }
  if (!was_shown) return;
  typing_.begin_return(slot.id, cx.app().now());
  typing_.put_first(std::move(typed), cx.app().now());
  // After an upgrade the new brain gets the unconfirmed keys again, so nothing is lost.
  if (shown_->brain->connection->is_upgrading()) return;
  headless::ResendStore& sent = *shown_->brain->resend;
  const PaneKey pane = shown_->key().pane;
  sent.mark_broken(pane.pane_id);
  const headless::ResendStore::Loss loss = sent.take_loss(pane.pane_id);
  if (loss != headless::ResendStore::Loss::None)
    typing_.lose_in(pane, {.cuts_paste = loss == headless::ResendStore::Loss::Paste});
}

// ---- What a running session tells ----

void Corvel::on_event(PaneSlot& slot, SessionEvent event, Window& window, Context& cx) {
  const SlotState::Connected* session = slot.connected();
  if (!session || session->brain->connection->is_lost()) return;
  if (connections_.is_current(slot)) check_errands(window, cx);
  if (auto* snapshot = std::get_if<SessionEvent::SessionSnapshot>(&event.what)) {
    apply(slot, *snapshot, cx);
    palette_.follow_servers(window, cx);
    if (machines_.is_visit() && message_.is_waiting()) open_list_of_server(window, cx);
    return;
  }
  if (auto* toggled = std::get_if<SessionEvent::PauseToggled>(&event.what))
    return apply(slot, *toggled, cx);
  if (!connections_.is_current(slot)) {
    if (!is_wanted_here(slot, event)) return;
    if (std::holds_alternative<SessionEvent::TerminalOpened>(event.what)) {
      PaneSlot& left = connections_.current();
      connections_.make_current(slot);
      list_again(left, window, cx);
    }
  }
  std::visit([&](auto& what) { apply(what, window, cx); }, event.what);
}

void Corvel::apply(SessionEvent::PaneMetaChanged& changed, Window&, Context& cx) {
  if (!shown_ || shown_->key() != changed.pane || shown_->meta == changed.meta) return;
  shown_->meta = connections_.current().calls = changed.meta;
  cx.notify();
}

/// The user has chosen a server, and now chooses a terminal in its list. Those who have typed
/// meanwhile may not have looked up: the list then takes no keys before a pause.
void Corvel::open_list_of_server(Window& window, Context& cx) {
  typing_.has_lost() ? open_palette_by_itself(Typing::By::List, window, cx)
                     : open_palette(window, cx);
}

/// A list that comes with a note has taken the place of a terminal.
void Corvel::apply(SessionEvent::SessionsListed& listed, Window& window, Context& cx) {
  PaneSlot& slot = connections_.current();
  const bool is_expected = shown_.has_ended() || typing_.awaits_another();
  if (!listed.note.empty()) {
    // The new connection doesn't bring the lost terminal back.
    const bool is_gone = typing_.awaits_return() && !shown_.is_of(slot);
    if (is_gone) typing_.call_off();
    open_palette_by_itself(is_expected ? Typing::By::List : Typing::By::UnexpectedList, window, cx);
  }
  // The next start needn't look for a terminal that the user has ended.
  if (shown_.has_ended()) memory_.forget_ended(*shown_->brain, shown_->row.pane_id);
  note_sessions(slot, std::move(listed.panes), std::move(listed.session), listed.note, cx);
}

void Corvel::apply(SessionEvent::PaneFailed& failed, Window&, Context& cx) {
  if (typing_.matches(failed.request)) show_error(std::move(failed.text), cx);
}

void Corvel::apply(SessionEvent::FocusNextWaiting& none, Window& window, Context& cx) {
  give_up_search(none.request, "Других ожидающих панелей нет", window, cx);
}

void Corvel::apply(SessionEvent::FocusWaitingPane& settled, Window& window, Context& cx) {
  give_up_search(settled.request, "Панель больше не ждёт ответа", window, cx);
}

/// What the user went on typing was an answer for the pane that waited, and isn't typed here.
void Corvel::give_up_search(uint64_t request, std::string notice, Window& window, Context& cx) {
  if (!typing_.matches(request)) return;
  if (!front() && window.is_focused(focus_)) flash_notice(notice, cx);
  give_up_choice(std::move(notice), cx);
}

void Corvel::apply(SessionEvent::ShowError& error, Window&, Context& cx) {
  show_error(std::move(error.text), cx);
}

// ---- Asking a session ----

bool Corvel::send(FarCommand&& command, Context& cx) {
  Connections::Sent sent = connections_.send(std::move(command));
  if (sent == Connections::Sent::Refused) show_error("Обработчик сессий отключён", cx);
  return sent == Connections::Sent::Yes;
}

}  // namespace corvel
