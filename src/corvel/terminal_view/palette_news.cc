/*
 * Copies the window's state into the open palette, reading it afresh on each call and keeping
 * nothing in between. A change of connection goes through tell_server(), which reports the current
 * slot's state, then the machines, and ends in tell_servers(), which builds the whole list anew.
 * Settings take a path of their own.
 */
#include "corvel/terminal_view/palette_news.h"

#include <utility>

namespace corvel {

PaneSpace space_of(const ShownPane& shown) {
  if (!shown) return {};
  return {shown->row.instance_uuid, shown->row.space_id};
}

SessionList::Active PaletteNews::active() const {
  // After the shown pane has ended, the pane is nullopt, but space_of() can still give its space.
  return {connections.current().id,
          shown.is_live() ? std::optional(shown->key().pane) : std::nullopt, space_of(shown)};
}

void PaletteNews::tell_server() const {
  Palette* palette = layer.palette();
  if (!palette) return;
  const PaneSlot& slot = connections.current();
  if (slot.connected()) {
    palette->set_source(active());
  } else {
    palette->await_connection(slot.id);
    // A failed slot gets both calls, the wait first and then the loss with its text; an idle one
    // is only awaited.
    if (const auto* failed = std::get_if<SlotState::Failed>(&slot.state))
      palette->lose_connection(slot.id, failed->text);
    // A server that was there before is listed as lost while its worker looks for it, so that the
    // user needn't wait for it.
    const auto* again = std::get_if<SlotState::Connecting>(&slot.state);
    if (again && slot.is_listed) palette->lose_connection(slot.id, again->status);
  }
  machines.tell_palette();
  tell_servers();
}

void PaletteNews::tell_servers(std::string_view note) const {
  Palette* palette = layer.palette();
  if (!palette) return;
  std::vector<ConnectedServer> servers;
  // The loop below adds to both of these, so without the clearing a second call would count and
  // list servers twice.
  palette->unavailable.clear();
  palette->pooled_servers = 0;
  palette->paused_tabs = pauses.count(connections.slots());
  for (const auto& slot : connections.slots().all()) {
    if (slot->pooled) ++palette->pooled_servers;
    if (const SlotState::Connected* session = slot->connected()) {
      FarCommand::SetPaused paused = pauses.paused_in(*slot);
      servers.push_back({.slot = slot->id,
                         .label = slot->label,
                         .target = session->brain->key,
                         .session = slot->session,
                         .paused = {std::move(paused.space_ids), std::move(paused.tab_ids)},
                         .is_listed = slot->is_listed});
      if (!slot->session) servers.back().panes = slot->rows;
    } else if (slot->pooled && !connections.is_current(*slot) && !machines.is_visit()) {
      // With three pooled slots, one connected, one idle and the current one failed,
      // pooled_servers is 3 but only the idle one lands here.
      palette->unavailable.push_back({slot->label, connection_caption(*slot)});
    }
  }
  palette->show_servers(std::move(servers), active(), note);
}

void PaletteNews::tell_settings() const {
  Palette* palette = layer.palette();
  if (!palette) return;
  const std::optional<std::string>& error = settings.error();
  // The palette gets either the error or the settings, never both.
  palette->load_session_settings(error ? base::fail(base::ErrorKind::InvalidData, *error)
                                       : base::Result<SessionSettings>(settings.now()));
}

}  // namespace corvel
