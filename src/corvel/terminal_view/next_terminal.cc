/*
 * Works out which pane a step leads to and asks that pane's server for it. The `after` methods
 * only compute a target from the slots and the shown pane. `begin` changes the state of `typing_`,
 * so that input waits for the new terminal, and gives the request number that `open` then sends
 * along.
 */
#include "corvel/terminal_view/next_terminal.h"

#include <algorithm>
#include <string>
#include <utility>

namespace corvel {

// ---- Steps ----

ServerPane NextTerminal::here() const {
  return {connections_.current().id, shown_ ? shown_->row.pane_id : ""};
}

std::optional<ServerPane> NextTerminal::after(const InputItem& item) const {
  using enum FarCommand::JumpTo;
  const PaneSlots& slots = connections_.slots();
  if (const auto* walk = std::get_if<PaneWalk>(&item))
    return pauses_.step(slots, here(), walk->steps);
  const auto* step = std::get_if<PaneStep>(&item);
  if (!step) return std::nullopt;
  // A search for a waiting pane doesn't count steps, so it goes past `pauses_`.
  if (step->to == Waiting || step->to == NewlyWaiting)
    return next_waiting_pane(slots, here(), step->to == NewlyWaiting);
  return pauses_.step(slots, here(), step->to == Next ? 1 : -1);
}

std::optional<ServerPane> NextTerminal::after_over_servers(const InputItem& item) const {
  std::optional<ServerPane> next = after(item);
  // With a single server there is none even if `after` found a pane.
  if (!next || !have_several_servers(connections_.slots())) return std::nullopt;
  // Among the panes of one server its worker finds the one that waits. It also notices if that has
  // been answered meanwhile.
  const auto* step = std::get_if<PaneStep>(&item);
  // Relies on the order of the enumerators: the two kinds of waiting must come after `Next` and
  // `Previous`.
  const bool is_search = step && step->to >= FarCommand::JumpTo::Waiting;
  return is_search && next->server == here().server ? std::nullopt : next;
}

std::optional<ServerPane> NextTerminal::after_end() const {
  const PaneSlot& slot = connections_.current();
  if (!shown_.has_ended() || slot.rows.empty()) return std::nullopt;
  auto next = std::ranges::find(slot.rows, shown_->row.space_id, &ProjectedRow::space_id);
  // No row of the same space is left, so the first one of the server will do. `rows` isn't empty
  // here.
  if (next == slot.rows.end()) next = slot.rows.begin();
  return ServerPane{slot.id, next->pane_id};
}

// ---- Asking for it ----

uint64_t NextTerminal::begin(const std::optional<ServerPane>& pane, vantor::Instant now) {
  // Becomes ": Yard · make" for a pane titled "make" on the server "Yard". Without a title it ends
  // after the label, and for an unknown server it stays empty.
  std::string name;
  if (const PaneSlot* server = pane ? connections_.find(pane->server) : nullptr) {
    name = ": " + server->label;
    auto row = std::ranges::find(server->rows, pane->pane_id, &ProjectedRow::pane_id);
    if (row != server->rows.end() && !row->title.empty()) name += " · " + row->title;
  }
  // The way back to the pane that is shown is begun without a name.
  const bool is_back = pane && *pane == here();
  return typing_.begin(pane ? pane->server : connections_.current().id,
                       is_back ? std::nullopt : std::optional(std::move(name)), now);
}

bool NextTerminal::open(ServerPane pane, vantor::Instant now) {
  PaneSlot* server = connections_.find(pane.server);
  // Must be read before `begin`, which moves `typing_` on to the new server. `begin` runs even if
  // the server is unknown, so after a false result the typing has already been begun.
  const SlotId before = typing_.server();
  const uint64_t request = begin(pane, now);
  return server && connections_.open_pane(*server, request, std::move(pane.pane_id), before) ==
                       Connections::Sent::Yes;
}

void NextTerminal::keep_warm() const {
  connections_.keep_warm(shown_.is_live() ? std::optional(shown_->row.pane_id) : std::nullopt);
}

}  // namespace corvel
