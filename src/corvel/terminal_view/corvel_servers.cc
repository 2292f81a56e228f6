// Several connections in one window.
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

// ---- Connecting behind what is seen ----

void Corvel::connect(PaneSlot& slot, Window& window, Context& cx) {
  base::Result<WorkerHandle> worker = connections_.open_worker(slot);
  if (worker) return follow_worker(slot, *std::move(worker), window, cx);
  connections_.fail(slot, worker.error().text);
  if (palette_.is_open()) tell_palette_of_loss(slot, worker.error().text, cx);
}

void Corvel::connect_all(Window& window, Context& cx) {
  for (const auto& slot : connections_.slots().all()) {
    const bool is_wanted =
        connections_.is_current(*slot) || (slot->pooled && !machines_.is_visit());
    if (is_wanted && slot->is_disconnected()) connect(*slot, window, cx);
  }
}

void Corvel::connect_pool_once(Window& window, Context& cx) {
  if (std::exchange(is_pool_connected_, true)) return;
  connect_all(window, cx);
}

// ---- Their sessions ----

void Corvel::note_sessions(PaneSlot& slot, std::vector<ProjectedRow> panes,
                           std::shared_ptr<const ProjectedSession> session, std::string_view note,
                           Context& cx) {
  slot.rows = std::move(panes);
  slot.session = std::move(session);
  slot.is_listed = true;
  keep_neighbours_warm();
  jump_.refresh();
  if (!palette_.is_open() && !jump_.is_open()) return;
  if (connections_.is_current(slot)) palette_news_.tell_sessions(note);
  palette_news_.tell_servers();
  cx.notify();
}

/// A server has come or gone, and with it its panes and their calls.
void Corvel::note_reach(Context& cx) {
  jump_.refresh();
  cx.notify();
}

void Corvel::apply(PaneSlot& slot, SessionEvent::SessionSnapshot& snapshot, Context& cx) {
  const PaneMeta before = std::exchange(slot.calls, snapshot.meta);
  note_sessions(slot, std::move(snapshot.panes), std::move(snapshot.session), {}, cx);
  if (pauses_.reconcile(slot)) tell_pauses(slot);
  note_pauses(cx);
  // Other panes change all the time, and only this is seen of them.
  if (before.waiting != slot.calls.waiting || before.waiting_new != slot.calls.waiting_new)
    cx.notify();
}

void Corvel::keep_neighbours_warm() {
  std::optional<PaneKey> pane = live_pane(shown_, connections_);
  connections_.keep_warm(pane ? std::optional(std::move(pane->pane_id)) : std::nullopt);
}

// ---- Going there ----

void Corvel::open_pane_of(ServerPane pane, Context& cx) {
  PaneSlot* server = connections_.find(pane.server);
  const uint64_t request = request_.begin();
  if (server &&
      connections_.open_pane(*server, request, std::move(pane.pane_id)) == Connections::Sent::Yes)
    return;
  show_message("Нет подключения к серверу", cx);
}

/// The answer of another connection to what the user has asked for.
bool Corvel::is_wanted_here(const PaneSlot& slot, const SessionEvent& event) const {
  if (std::holds_alternative<SessionEvent::TreeFormDone>(event.what)) return true;
  if (const auto* failed = std::get_if<SessionEvent::PaneFailed>(&event.what))
    return request_.matches(failed->request);
  const auto* opened = std::get_if<SessionEvent::TerminalOpened>(&event.what);
  if (!opened || opened->brain->connection->is_lost() || opened->glass->end_text()) return false;
  if (opened->request) return request_.matches(opened->request);
  const Palette* palette = palette_.palette();
  return palette && palette->request().server() == slot.id && palette->awaits(opened->key().pane);
}

bool Corvel::go_over_servers(const InputItem& item, Context& cx) {
  using enum FarCommand::JumpTo;
  const auto* walk = std::get_if<PaneWalk>(&item);
  const auto* step = std::get_if<PaneStep>(&item);
  const PaneSlots& slots = connections_.slots();
  if ((!walk && !step) || !have_several_servers(slots)) return false;
  const ServerPane here{connections_.current().id, shown_->row.pane_id};
  std::optional<ServerPane> next;
  if (walk) {
    next = pauses_.step(slots, here, walk->steps);
  } else {
    const bool is_search = step->to == Waiting || step->to == NewlyWaiting;
    next = is_search ? next_waiting_pane(slots, here, step->to == NewlyWaiting)
                     : pauses_.step(slots, here, step->to == Next ? 1 : -1);
    // Its own worker also notices when the pane has been answered meanwhile.
    if (is_search && next && next->server == here.server) return false;
  }
  if (!next) return false;
  if (next != here) open_pane_of(*std::move(next), cx);
  return true;
}

}  // namespace corvel
