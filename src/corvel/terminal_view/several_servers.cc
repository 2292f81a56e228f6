/*
 * Lines up the panes of the connected servers, in the order of their slots, and finds the way
 * along that line. Stepping and the search for a waiting pane treat it as a ring, and the plan of
 * what to keep open asks for the step on either side of the shown pane. A pane is known by slot
 * and pane id together, as two servers may use the same id. Nothing is kept between calls.
 */
#include "corvel/terminal_view/several_servers.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string_view>
#include <utility>

namespace corvel {

namespace {

std::vector<const PaneSlot*> servers_with_panes(const PaneSlots& slots) {
  std::vector<const PaneSlot*> servers;
  for (const auto& slot : slots.all()) {
    if (slot->connected() && !slot->rows.empty()) servers.push_back(slot.get());
  }
  return servers;
}

// The views point at the ids inside the server's session, so the set is good only while that
// session stays as it is.
std::set<std::string_view> waiting_in(const PaneSlot& server, bool only_new) {
  std::set<std::string_view> waiting;
  if (!server.session) return waiting;
  for (const SpaceNode& space : server.session->spaces) {
    for (const TabNode& tab : space.tabs) {
      for (const PaneNode& pane : tab.panes) {
        if (only_new ? pane.open : pane.needs_you) waiting.insert(pane.row.pane_id);
      }
    }
  }
  return waiting;
}

}  // namespace

bool have_several_servers(const PaneSlots& slots) {
  return servers_with_panes(slots).size() > 1;
}

/// The pane that is so many `steps` after `from`, or before it; the last one is followed by the
/// first. Paused ones count, too.
static std::optional<ServerPane> step_over_servers(const PaneSlots& slots, const ServerPane& from,
                                                   int64_t steps) {
  const std::vector<const PaneSlot*> servers = servers_with_panes(slots);
  int64_t count = 0;
  std::optional<int64_t> here;
  for (const PaneSlot* server : servers) {
    auto row = std::ranges::find(server->rows, from.pane_id, &ProjectedRow::pane_id);
    if (server->id == from.server && row != server->rows.end())
      here = count + (row - server->rows.begin());
    count += std::ssize(server->rows);
  }
  if (!here) return std::nullopt;
  // `steps` may be negative or go round more than once: with 5 panes, -11 from place 0 gives (0 -
  // 1 + 5) % 5 = 4, the last. `count` isn't zero here, since `from` was found in a row.
  int64_t to = (*here + steps % count + count) % count;
  auto server = servers.begin();
  while (to >= std::ssize((*server)->rows)) to -= std::ssize((*server++)->rows);
  return ServerPane{(*server)->id, (*server)->rows[static_cast<size_t>(to)].pane_id};
}

std::optional<ServerPane> next_waiting_pane(const PaneSlots& slots, const ServerPane& from,
                                            bool only_new) {
  std::vector<ServerPane> waiting;
  size_t before = 0;
  for (const PaneSlot* server : servers_with_panes(slots)) {
    const std::set<std::string_view> calls = waiting_in(*server, only_new);
    for (const ProjectedRow& row : server->rows) {
      ServerPane pane{server->id, row.pane_id};
      if (pane == from) {
        // How many wait before `from` is also the index of the first one after it; past the end
        // the remainder leads back to the first. `from` itself isn't put in the list.
        before = waiting.size();
      } else if (calls.contains(row.pane_id)) {
        waiting.push_back(std::move(pane));
      }
    }
  }
  if (waiting.empty()) return std::nullopt;
  return std::move(waiting[before % waiting.size()]);
}

std::vector<WarmPlan> plan_warm_panes(const PaneSlots& slots, const ServerPane& shown) {
  constexpr uint64_t most = 4;
  std::vector<WarmPlan> plan;
  for (const auto& slot : slots.all()) {
    if (slot->connected()) plan.push_back({slot->id, {}});
  }
  uint64_t neighbours = 0;
  for (int64_t step : {1, -1}) {
    std::optional<ServerPane> next = step_over_servers(slots, shown, step);
    if (!next || next->server == shown.server) continue;
    // This finds an entry each time: a step leads only to connected servers, and those are all in
    // the plan by now.
    WarmSet& panes = std::ranges::find(plan, next->server, &WarmPlan::server)->panes;
    // With two panes in all, the steps on and back meet at the same one, which counts once.
    if (std::ranges::count(panes.pane_ids, next->pane_id) > 0) continue;
    panes.pane_ids.push_back(std::move(next->pane_id));
    ++panes.wanted;
    ++neighbours;
  }
  auto own = std::ranges::find(plan, shown.server, &WarmPlan::server);
  if (own != plan.end()) own->panes.wanted = most - neighbours;
  return plan;
}

}  // namespace corvel
