// The session palette: opening and leaving it, what it is told, and what it asks of terminals.
#include <utility>

#include "corvel/backend/session_text.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

using Sent = Connections::Sent;

// ---- Opening and leaving it ----

void Corvel::open_settings(const vantor::KeyPress&, Window& window, Context& cx) {
  open_settings(window, cx);
}

void Corvel::open_settings(Window& window, Context& cx) {
  if (palette_.is_open()) return typing_.turn();
  // A message in front has the button "Сессии · Ctrl+,": there the key leads to the sessions.
  open_palette_with(message_.is_open() ? Page::Sessions : palette_.last_page(), window, cx);
}

void Corvel::open_palette(Window& window, Context& cx) {
  if (!palette_.is_open()) return open_palette_with(Page::Sessions, window, cx);
  palette_.open_sessions(window, cx);
}

void Corvel::open_palette_with(Page page, Window& window, Context& cx) {
  if (memory_.is_awaiting() && !shown_) return cancel_connection(window, cx);
  // The user opens the palette again before the terminal has come that they asked for there.
  if (typing_.awaits_listed())
    shown_.is_live() ? go_back_to_terminal(window, cx) : typing_.call_off();
  typing_.turn();
  put_palette(page, window, cx);
}

void Corvel::put_palette(Page page, Window& window, Context& cx) {
  // The terminal that the window came back to is there, and the user may leave it again.
  if (memory_.is_awaiting()) memory_.forget();
  pointer_.leave();
  close_layers();
  palette_.open(page, cx.app());
  window.focus(focus_);
  PaneSlot* connected = connections_.find_connected();
  if (!connections_.current().connected() && connected) connections_.make_current(*connected);
  machines_.follow(cx);
  connect_all(window, cx);
  palette_news_.tell_server();
  settings_.reload();
  palette_news_.tell_settings();
  palette_.follow_page(window, cx);
  cx.notify();
}

void Corvel::leave_palette(Window& window, Context& cx) {
  Palette& palette = *palette_.palette();
  if (!palette.is_ready() && !palette.request().is_reading()) return;
  if (can_go_back()) return go_back_to_terminal(window, cx);
  if (std::optional<ServerPane> next = next_.after_end()) {
    palette_.close();
    return go_to_pane(*std::move(next), window, cx);
  }
  if (machines_.go_back({})) return;
  bring_palette_back(cx);
  palette.show_no_active_session();
  palette_.open_sessions(window, cx);
}

// ---- What it is told ----

/// If the lost server is the one that the palette works with, another one that is connected takes
/// its place.
void Corvel::tell_palette_of_loss(const PaneSlot& slot, std::string_view why, bool is_new,
                                  Context& cx) {
  if (is_new && palette_.is_open()) typing_.change_list(cx.app().now());
  cx.notify();
  palette_.palette()->lose_connection(slot.id, why);
  PaneSlot* other = connections_.find_connected();
  if (!connections_.is_current(slot) || !other) return palette_news_.tell_servers();
  connections_.make_current(*other);
  machines_.follow(cx);
  palette_news_.tell_server();
}

void Corvel::apply(SessionEvent::TreeFormDone& done, Window&, Context& cx) {
  if (!palette_.palette()) return;
  palette_.palette()->apply(done.source, std::move(done.outcome), done.stamp);
  cx.notify();
}

// ---- What it asks of terminals ----

void Corvel::apply(PaletteEffect::Send& effect, Window& window, Context& cx) {
  PaneSlot* server = connections_.find(effect.server);
  if (!server) server = &connections_.current();
  if (std::holds_alternative<FarCommand::Detach>(effect.command.what))
    return detach(*server, window, cx);
  const bool is_new_terminal = std::holds_alternative<FarCommand::Attach>(effect.command.what);
  if (Connections::send_to(*server, std::move(effect.command)) == Sent::Yes) {
    if (!palette_.palette()->request().is_opening()) return;
    typing_.begin_listed(server->id, cx.app().now());
    status_.expect_late(cx);
    return sync_screen_from_terminal(ShownPane::Look::Always, cx);
  }
  if (is_new_terminal) return open_new_terminal(window, cx);  // which connects first
  palette_.palette()->take_back(session_text::not_connected);
  connect_again(window, cx);
}

/// The palette comes to the front again, because the terminal that was chosen there doesn't come,
/// or stays there, because there is no terminal to go back to.
void Corvel::bring_palette_back(Context& cx) {
  if (typing_.awaits_another()) typing_.give_up();
  palette_.palette()->clear_filter();  // what it had found may have gone
  pointer_.leave();
  cx.notify();
}

/// Detaching ends the worker's session. The list needs a new one at once.
void Corvel::detach(PaneSlot& server, Window& window, Context& cx) {
  Connections::send_to(server, {FarCommand::Detach{}});
  typing_.call_off();
  memory_.forget();
  shown_.clear();
  connect(server, window, cx);
  list_again(server, window, cx);  // the brain may go before it has told of its sessions
}

void Corvel::apply(PaletteEffect::OpenPane& effect, Window& window, Context& cx) {
  go_to_pane({effect.server, std::move(effect.pane_id)}, window, cx);
  sync_screen_from_terminal(ShownPane::Look::Always, cx);
}

void Corvel::apply(PaletteEffect::Command& command, Window& window, Context& cx) {
  switch (command) {
    case PaletteEffect::Command::Resume: return leave_palette(window, cx);
    case PaletteEffect::Command::Servers: palette_.close(); return leave_for_servers(cx);
    case PaletteEffect::Command::ResumeAll: return resume_all_tabs(cx);
    case PaletteEffect::Command::Window: return shelf_.show();
    case PaletteEffect::Command::Connect: return connect_again(window, cx);
  }
}

}  // namespace corvel
