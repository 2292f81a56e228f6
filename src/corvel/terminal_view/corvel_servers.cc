// Several connections in one window.
#include <algorithm>
#include <chrono>
#include <utility>

#include "corvel/servers/source.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

// ---- Connecting behind what is seen ----

void Corvel::connect(PaneSlot& slot, Window& window, Context& cx) {
  base::Result<WorkerHandle> worker = connections_.open_worker(slot);
  if (worker) return follow_worker(slot, *std::move(worker), window, cx);
  connections_.fail(slot, worker.error().text);
  if (palette_.palette()) tell_palette_of_loss(slot, worker.error().text, false, cx);
}

void Corvel::connect_all(Window& window, Context& cx) {
  for (const auto& slot : connections_.slots().all()) {
    const bool is_wanted =
        connections_.is_current(*slot) || (slot->pooled && !machines_.is_visit());
    if (is_wanted && slot->is_disconnected()) connect(*slot, window, cx);
    // The palette tells the user that a brain of this machine doesn't run. They may start it, and
    // it should then appear by itself.
    if (is_wanted && palette_.palette()) list_again(*slot, window, cx);
  }
}

/// The user asks the palette for something that needs a connection: all that are missing are tried
/// again.
void Corvel::connect_again(Window& window, Context& cx) {
  const bool is_list_away = connections_.current().is_disconnected();
  connect_all(window, cx);
  is_list_away ? palette_news_.tell_server() : palette_news_.tell_servers();
}

/// Looks for a brain of this machine that has gone: it may have been upgraded, or started again.
/// While the user works on another server, nobody would notice that its terminals are missing.
void Corvel::list_again(PaneSlot& slot, Window& window, Context& cx) {
  if (slot.is_listed) return;
  slot.search =
      cx.spawn([id = slot.id, window = window.id](vantor::WeakEntity<Corvel> view,
                                                  vantor::AsyncContext cx) -> vantor::Future<void> {
        constexpr std::chrono::milliseconds shortest{500}, longest{8'000};
        for (auto pause = shortest;; pause = std::min(2 * pause, longest)) {
          auto goes_on = view.update(cx, window, [id](Corvel& self, Window& window, Context& cx) {
            return self.look_for_brain(*self.connections_.find(id), window, cx);
          });
          if (!goes_on.value_or(false)) co_return;
          co_await cx.timer(pause);
        }
      });
}

/// False once nobody has to look any more.
bool Corvel::look_for_brain(PaneSlot& slot, Window& window, Context& cx) {
  const bool is_wanted = palette_.palette() || (slot.pooled && !connections_.is_current(slot));
  if (!is_local(slot.source) || !is_wanted || slot.is_listed) return false;
  if (slot.is_disconnected()) connect(slot, window, cx);
  return true;
}

void Corvel::connect_pool_once(Window& window, Context& cx) {
  if (std::exchange(is_pool_connected_, true)) return;
  connect_all(window, cx);
}

void Corvel::follow_pool(Window& window, Context& cx) {
  connections_.sync_pool();
  connect_all(window, cx);
  if (shown_ && !memory_.is_awaiting()) remember_painted_terminal(cx);
  next_.keep_warm();
  machines_.tell_palette();
  palette_news_.tell_servers();
  note_pauses(cx);
  cx.notify();
}

// ---- Their sessions ----

void Corvel::note_sessions(PaneSlot& slot, std::vector<ProjectedRow> panes,
                           std::shared_ptr<const ProjectedSession> session, std::string_view note,
                           Context& cx) {
  slot.rows = std::move(panes);
  slot.session = std::move(session);
  slot.is_listed = true;
  next_.keep_warm();
  jump_.refresh();
  if (!palette_.palette() && !jump_.is_open()) return;
  const bool led_on = palette_.is_open() && palette_.palette()->sessions().selected_terminal();
  palette_news_.tell_servers(connections_.is_current(slot) ? note : "");
  // The selected terminal has ended. The user may not have seen that yet, and their next Enter
  // would lead to another one.
  if (led_on && !palette_.palette()->sessions().selected_terminal())
    typing_.change_list(cx.app().now());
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
  pauses_.reconcile(slot);
  note_pauses(cx);
  // Panes that aren't shown change all the time. The window only shows how many of them wait for
  // the user.
  if (before.waiting != slot.calls.waiting || before.waiting_new != slot.calls.waiting_new)
    cx.notify();
}

// ---- Going there ----

void Corvel::go_to_pane(ServerPane pane, Window& window, Context& cx) {
  const bool is_shown = shown_.is_live() && pane == next_.here();
  is_shown ? go_back_to_terminal(window, cx) : choose_pane(std::move(pane), cx);
}

void Corvel::choose_pane(ServerPane pane, Context& cx) {
  message_.close();
  typing_.turn();
  typing_.call_off();
  open_pane_of(std::move(pane), cx);
  cx.notify();
}

void Corvel::open_pane_of(ServerPane pane, Context& cx) {
  status_.expect_late(cx);
  if (!next_.open(std::move(pane), cx.app().now())) show_error("Нет подключения к серверу", cx);
}

uint64_t Corvel::begin_choice(const std::optional<ServerPane>& pane, Context& cx) {
  status_.expect_late(cx);
  return next_.begin(pane, cx.app().now());
}

/// Whether what another connection tells is the answer to something that the user has asked for.
bool Corvel::is_wanted_here(const PaneSlot& slot, const SessionEvent& event) const {
  if (std::holds_alternative<SessionEvent::TreeFormDone>(event.what)) return true;
  if (const auto* failed = std::get_if<SessionEvent::PaneFailed>(&event.what))
    return typing_.matches(failed->request);
  const auto* opened = std::get_if<SessionEvent::TerminalOpened>(&event.what);
  if (!opened || opened->brain->connection->is_lost() || opened->glass->end_text()) return false;
  if (opened->request) return typing_.matches(opened->request);
  const Palette* palette = palette_.palette();
  return palette && palette->request().server() == slot.id && palette->awaits(opened->key().pane);
}

}  // namespace corvel
