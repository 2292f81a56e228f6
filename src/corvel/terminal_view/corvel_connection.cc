// The workers that lead to brains: started here, and listened to.
#include <utility>

#include "corvel/connect/local_attach.h"
#include "corvel/terminal_view/corvel.h"
#include "vantor/platform/receive.h"

namespace corvel {

using vantor::App;
using vantor::AsyncContext;
using vantor::Future;
using vantor::WeakEntity;
using vantor::WindowId;

// ---- The way of events ----

template <class Event>
vantor::TaskHandle<void> Corvel::relay_events(PaneSlot& slot, base::Receiver<Event> events,
                                              Handler<Event> handler, Window& window, Context& cx) {
  const int worker = slot.past_workers;
  // What is there already is in the window's next frame.
  while (auto event = events.try_recv()) {
    (this->*handler)(slot, *std::move(event), window, cx);
    if (slot.past_workers != worker) return {};
  }
  return cx.spawn([id = slot.id, worker, events = std::move(events), handler, window = window.id](
                      WeakEntity<Corvel> view, AsyncContext cx) -> Future<void> {
    bool is_wanted = true;
    while (is_wanted) {
      std::optional<Event> event = co_await vantor::next(events);
      if (!event) co_return;
      auto told = cx.update_window(window, [&](Window& window, App& app) {
        return view.update(app, [&](Corvel& self, Context& cx) {
          PaneSlot& slot = *self.slots_.find(id);
          if (slot.past_workers == worker) (self.*handler)(slot, *std::move(event), window, cx);
          return slot.past_workers == worker;
        });
      });
      is_wanted = told && *told && **told;
    }
  });
}

void Corvel::follow_worker(PaneSlot& slot, WorkerHandle worker, Window& window, Context& cx) {
  slot.reset();
  slot.state = SlotState::Connecting{"Подключение…"};
  base::Receiver<WorkerEvent> events = std::move(worker.events);
  slot.worker = std::move(worker);
  slot.worker_events =
      relay_events(slot, std::move(events), &Corvel::apply_worker_event, window, cx);
}

void Corvel::open_pool_connection(PaneSlot& slot, Window& window, Context& cx) {
  const auto* local = std::get_if<headless::LocalMux>(&slot.source);
  if (!local) return;  // the ways to other machines aren't built yet
  // The next start only comes back to terminals of connections that the pool keeps.
  if (!slot.pooled && config_dir_)
    slot.pooled = add_to_pool(*config_dir_, {slot.source, slot.label}).has_value();
  follow_worker(slot, spawn_local_attach(local->instance, config_dir_.value_or("")), window, cx);
  cx.notify();
}

// ---- What a worker tells until its session runs ----

void Corvel::apply_worker_event(PaneSlot& slot, WorkerEvent event, Window& window, Context& cx) {
  std::visit([&](auto& what) { apply(slot, std::move(what), window, cx); }, event.what);
}

void Corvel::apply(PaneSlot& slot, WorkerEvent::Status status, Window&, Context& cx) {
  if (pending_resume_) return fail_resume(cx);
  slot.state = SlotState::Connecting{std::move(status.text)};
  cx.notify();
}

void Corvel::apply(PaneSlot& slot, WorkerEvent::Attached attached, Window& window, Context& cx) {
  if (pending_resume_ && !matches_live_session(*pending_resume_, *attached.brain))
    return fail_resume(cx);
  if (slot.label.empty()) slot.label = std::move(attached.label);
  slot.state = SlotState::Connected{std::move(attached.brain), std::move(attached.commands)};
  slot.session_events =
      relay_events(slot, std::move(attached.events), &Corvel::on_event, window, cx);
  sent_size_.reset();
  if (open_request_.awaits_new_terminal()) send_pane_command({FarCommand::Attach{}}, cx);
  cx.notify();
}

void Corvel::apply(PaneSlot& slot, WorkerEvent::Failed failed, Window&, Context& cx) {
  if (pending_resume_) return fail_resume(cx);
  slot.reset();
  slot.state = SlotState::Failed{failed.text};
  show_notice(std::move(failed.text), cx);
}

// ---- What a running session tells ----

void Corvel::on_event(PaneSlot& slot, SessionEvent event, Window& window, Context& cx) {
  const SlotState::Connected* session = slot.connected();
  if (!session || session->brain->connection->is_lost()) return;
  std::visit([&](auto& what) { apply(what, window, cx); }, event.what);
}

void Corvel::apply(SessionEvent::PaneMetaChanged& changed, Window&, Context& cx) {
  if (!active_ || active_->key() != changed.pane || active_->meta == changed.meta) return;
  active_->meta = changed.meta;
  cx.notify();
}

/// The list itself has no place yet. Where it comes with a note, it has taken that of a terminal.
void Corvel::apply(SessionEvent::SessionsListed& listed, Window&, Context& cx) {
  if (!listed.note.empty()) show_notice(std::move(listed.note), cx);
}

void Corvel::apply(SessionEvent::PaneFailed& failed, Window&, Context& cx) {
  if (open_request_.matches(failed.request)) show_notice(std::move(failed.text), cx);
}

void Corvel::apply(SessionEvent::FocusNextWaiting& none, Window&, Context& cx) {
  stay_in_pane(none.request, cx);
}

void Corvel::apply(SessionEvent::FocusWaitingPane& settled, Window&, Context& cx) {
  stay_in_pane(settled.request, cx);
}

/// No other pane was to be opened after all.
void Corvel::stay_in_pane(std::optional<uint64_t> request, Context& cx) {
  if (!open_request_.matches(request)) return;
  open_request_.finish();
  replay_queued_input(cx);
}

void Corvel::apply(SessionEvent::ShowError& error, Window&, Context& cx) {
  show_notice(std::move(error.text), cx);
}

// ---- Asking a session ----

bool Corvel::offer_command(FarCommand command) {
  const SlotState::Connected* session = current_slot().connected();
  return session && !session->brain->connection->is_lost() &&
         session->commands.try_send(std::move(command)) == base::ChannelStatus::Done;
}

/// The worker of a lost connection tells about it by itself.
bool Corvel::send_pane_command(FarCommand command, Context& cx) {
  if (offer_command(std::move(command))) return true;
  const SlotState::Connected* session = current_slot().connected();
  if (session && !session->brain->connection->is_lost())
    show_notice("Обработчик сессий отключён", cx);
  return false;
}

}  // namespace corvel
