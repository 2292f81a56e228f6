// Going from pane to pane where a window has several connections. Each connection's worker knows
// only its own panes, so the window finds the next one by itself.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "corvel/terminal_view/pane_slots.h"

namespace corvel {

struct ServerPane {
  SlotId server = SlotId::None;
  std::string pane_id;
  friend bool operator==(const ServerPane&, const ServerPane&) = default;
};

/// Whether more than one connection has panes.
bool have_several_servers(const PaneSlots& slots);

/// The next pane after `from` that waits for the user; with `only_new` one that nobody has looked
/// at yet. The first of all where the server of `from` is away.
std::optional<ServerPane> next_waiting_pane(const PaneSlots& slots, const ServerPane& from,
                                            bool only_new);

/// What each connection is to keep open, so that the panes beside the one that is shown come at
/// once, whichever server they are of.
struct WarmPlan {
  SlotId server = SlotId::None;
  WarmSet panes;
};
std::vector<WarmPlan> plan_warm_panes(const PaneSlots& slots, const ServerPane& shown);

}  // namespace corvel
