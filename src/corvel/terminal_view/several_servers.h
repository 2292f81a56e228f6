// Where a window has several connections, it decides over the panes of all of them: a connection's
// worker knows only its own.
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

/// The next one that calls for the user, or `only_new`: that nobody has looked at yet. The first of
/// all where `from` is on a server that is away.
std::optional<ServerPane> next_waiting_pane(const PaneSlots& slots, const ServerPane& from,
                                            bool only_new);

/// What each connection is to keep at hand, so that the panes beside the one that is shown come at
/// once, whichever server they are of.
struct WarmPlan {
  SlotId server = SlotId::None;
  WarmSet panes;
};
std::vector<WarmPlan> plan_warm_panes(const PaneSlots& slots, const ServerPane& shown);

}  // namespace corvel
