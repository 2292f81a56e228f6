// The machines behind the server: what the palette asks of them, and the way back from one.
#include <utility>

#include "corvel/terminal_view/corvel.h"

namespace corvel {

void Corvel::apply(PaletteEffect::FleetRefresh&, Window&, Context& cx) {
  machines_.fetch(Fleet::FetchFor::User, cx);
}

void Corvel::apply(PaletteEffect::FleetSelect& machine, Window&, Context& cx) {
  palette_.palette()->act({PaletteAction::Focus{Button::Fleet}});
  machines_.open(machine.route, cx);
}

// A machine without a pool entry, or a window without a config directory, leaves everything as it
// is. If the toggle fails, its error text is said and the connections stay untouched. Only after
// it succeeds does sync_pool() run, ahead of connect_all(), which should work from the updated
// pool.
void Corvel::apply(PaletteEffect::FleetTogglePool& machine, Window& window, Context& cx) {
  std::optional<PoolEntry> entry = machines_.pool_entry(machine.route, std::move(machine.label));
  if (!entry || !config_dir_) return;
  auto is_kept = toggle_pool_entry(*config_dir_, *entry);
  if (!is_kept) return machines_.say(std::move(is_kept.error().text), cx);
  connections_.sync_pool();
  connect_all(window, cx);
  // While a restore is still awaited, the remembered terminal is left as it is.
  if (shown_ && !memory_.is_awaiting()) remember_painted_terminal(cx);
  keep_neighbours_warm();
  machines_.tell_palette();
  palette_news_.tell_servers();
  note_pauses(cx);
  cx.notify();
}

void Corvel::come_back(std::string notice, Window& window, Context& cx) {
  window.focus(focus_);
  title_ = {};  // the window has had others meanwhile
  // The palette may be closed by now, hence the null check.
  if (Palette* palette = palette_.palette()) palette->act({PaletteAction::Focus{Button::Filter}});
  machines_.come_back(std::move(notice), cx);
  cx.notify();
}

}  // namespace corvel
