/*
 * Keeps which tabs are paused in two copies: `registry_` is what holds now, `saved_` what was last
 * read from or written to the file. Changes are made in `registry_` and pass through save_if, or
 * through save_and_tell_if where the connection's worker doesn't know of them yet. Stepping lays
 * the panes of all connections in one row and asks the registry which to pass by. Toggling builds
 * on that: it pauses first and then looks for somewhere to go.
 */
#include "corvel/terminal_view/pauses.h"

#include <utility>

#include "corvel/backend/pane_steps.h"
#include "corvel/settings/paused_file.h"

namespace corvel {

using enum SessionEvent::PauseResult;

Pauses::Pauses(std::optional<std::string> config_dir) : config_dir_(std::move(config_dir)) {
  // A file that can't be read counts as no pauses, and the run goes on with an empty registry.
  if (config_dir_) saved_ = load_paused(*config_dir_).value_or(PausedRegistry());
  registry_ = saved_;
}

bool Pauses::save_if(bool changed) {
  // `saved_` moves on only when the file was written. After a failure the two copies still differ,
  // so the next change writes the missed one too.
  if (changed && config_dir_ && save_paused(*config_dir_, saved_, registry_)) saved_ = registry_;
  return changed;
}

bool Pauses::save_and_tell_if(bool changed, const PaneSlot& slot) {
  // Sends the connection's whole sets, not the difference, so the worker can replace what it had.
  if (save_if(changed)) Connections::send_to(slot, {paused_in(slot)});
  return changed;
}

// ---- Looking ----

static std::string_view instance_of(const PaneSlot& slot) {
  const SlotState::Connected* session = slot.connected();
  return session ? std::string_view(session->brain->instance_uuid()) : std::string_view();
}

bool Pauses::is_paused(const PaneSlot& slot, const ProjectedRow& pane) const {
  return !registry_.empty() && registry_.find_pane_tab(slot.key, place_of(pane));
}

uint64_t Pauses::count(const PaneSlots& slots) const {
  uint64_t count = 0;
  for (const auto& slot : slots.all()) {
    if (registry_.empty() || !slot->connected()) continue;
    // Before the list has come, the registry's own entries are counted. With rows, a paused space
    // counts by its tabs: one space with t1 and t2 makes two.
    count += slot->rows.empty() ? registry_.count_for(slot->key, instance_of(*slot))
                                : registry_.count_paused_tabs(slot->key, places_of(slot->rows));
  }
  return count;
}

FarCommand::SetPaused Pauses::paused_in(const PaneSlot& slot) const {
  std::string_view instance = instance_of(slot);
  return {.space_ids = registry_.space_ids_for(slot.key, instance),
          .tab_ids = registry_.tab_ids_for(slot.key, instance)};
}

// ---- Changing ----

bool Pauses::resume(const PaneSlot& slot, const ProjectedRow& pane) {
  const PanePlace place = place_of(pane);
  // The places of all rows are needed where the whole space is paused: to resume t1 of a space
  // with t1 and t2, the pause has to become one of t2 alone.
  const bool is_changed = registry_.resume_tab(slot.key, place.instance_uuid, place.space_id,
                                               place.tab(), places_of(slot.rows));
  return save_and_tell_if(is_changed, slot);
}

bool Pauses::resume_all(const PaneSlots& slots) {
  if (!save_if(registry_.clear())) return false;
  for (const auto& slot : slots.all()) Connections::send_to(*slot, {FarCommand::SetPaused()});
  return true;
}

bool Pauses::replace(const PaneSlot& slot, const SessionEvent::PauseToggled& told) {
  // The worker is not told, since the news came from it.
  return save_if(registry_.replace_for(slot.key, told.instance_uuid, told.tab_ids, told.space_ids));
}

bool Pauses::reconcile(const PaneSlot& slot) {
  const bool is_changed = registry_.reconcile(slot.key, instance_of(slot), places_of(slot.rows));
  return save_and_tell_if(is_changed, slot);
}

// ---- Several connections ----

std::optional<Pauses::Place> Pauses::step(const PaneSlots& slots, const Place& from,
                                          int64_t count) const {
  std::vector<Place> panes;
  std::vector<bool> passed_by;
  std::optional<size_t> current;
  for (const auto& slot : slots.all()) {
    if (slot->id == from.server && !slot->connected() && slot->rows.empty()) {
      // The rows are gone, so `from` itself stands in for them and marks where in the row of panes
      // to go on. It is passed by, as there is nothing to return to.
      current = panes.size();  // its connection has ended, and with that its list
      panes.push_back(from);
      passed_by.push_back(true);
    }
    for (const ProjectedRow& row : slot->rows) {
      panes.push_back({slot->id, row.pane_id});
      passed_by.push_back(!slot->connected() || is_paused(*slot, row));
      // Compares server and pane together, because two servers may both have a p1.
      if (panes.back() == from) current = panes.size() - 1;
    }
  }
  if (!current) return std::nullopt;
  return std::move(panes[step_unpaused(passed_by, *current, count)]);
}

Pauses::Toggled Pauses::toggle(const PaneSlots& slots, const PaneSlot& slot,
                               const ProjectedRow& pane) {
  if (is_paused(slot, pane)) {
    resume(slot, pane);
    return {Resumed, std::nullopt};
  }
  const PanePlace place = place_of(pane);
  // Paused in memory first, so that the step also passes by the other panes of this tab. Nothing
  // is saved or sent until another place is found.
  registry_.pause_tab(slot.key, place.instance_uuid, place.tab());
  const Place here{slot.id, pane.pane_id};
  std::optional<Place> next = step(slots, here, 1);
  // Coming back to `here` means that no other pane is left to go to.
  if (!next || next == here) {
    // Takes back just the tab's own entry, so neither the file nor the worker learns of the
    // attempt.
    registry_.resume_tab(slot.key, place.instance_uuid, {}, place.tab(), {});
    return {LastActiveTab, std::nullopt};
  }
  save_and_tell_if(true, slot);
  return {Paused, std::move(next)};
}

}  // namespace corvel
