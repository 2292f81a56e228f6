/*
 * Holds the slots of a window and derives their labels, captions and call counts. Slots are added
 * only in ensure() and none is removed, which keeps both ids and pointers to slots valid. Labels
 * depend on the slot and on the shared names, so a change to either has to go through relabel().
 */
#include "corvel/terminal_view/pane_slots.h"

#include <algorithm>

#include "corvel/backend/source_caption.h"
#include "corvel/servers/source.h"

namespace corvel {

// Drops what belongs to the connection and keeps the slot's identity, labels and pool mark.
// `search` isn't touched either, so a reset doesn't end it.
void PaneSlot::reset() {
  ++past_workers;
  session_events = {};
  worker_events = {};
  worker.reset();
  rows.clear();
  calls = {};
  session.reset();
  is_listed = false;
  warm = {};
  sent_size.reset();
  state = SlotState::Idle{};
}

std::string connection_caption(const PaneSlot& slot) {
  if (std::holds_alternative<SlotState::Idle>(slot.state)) return pool_entry_caption({});
  if (std::holds_alternative<SlotState::Connecting>(slot.state))
    return pool_entry_caption({SourceState::Connecting{}});
  if (const auto* failed = std::get_if<SlotState::Failed>(&slot.state))
    return pool_entry_caption({SourceState::Failed{failed->text}});
  // Counts rows, so a connection whose panes haven't arrived yet is captioned with 0.
  return pool_entry_caption({SourceState::Attached{slot.rows.size()}});
}

SlotId PaneSlots::seed(const std::vector<PoolEntry>& pool, const SourceKind& primary) {
  for (const PoolEntry& entry : pool) ensure(entry.source, entry.label, true);
  // ensure() overwrites `pooled`, so the pool is asked again here; a plain false would unmark a
  // primary that the loop has just added. The empty label keeps the pool's one.
  return ensure(primary, {}, pool_contains_source(pool, primary)).id;
}

PaneSlot& PaneSlots::ensure(const SourceKind& source, const std::string& label, bool pooled) {
  PaneSlot* known = find(source);
  if (!known) {
    // Ids start at 1 and follow the order of adding: the third slot gets 3.
    auto id = static_cast<SlotId>(slots_.size() + 1);
    slots_.push_back(
        std::make_unique<PaneSlot>(PaneSlot{.id = id,
                                            .source = source,
                                            .key = source_key(source),
                                            .own_label = source_display_label(source)}));
    known = slots_.back().get();
  }
  PaneSlot& slot = *known;
  if (!label.empty()) slot.own_label = label;
  relabel(slot);
  slot.pooled = pooled;
  return slot;
}

void PaneSlots::set_names(ConnectionNames names) {
  names_ = std::move(names);
  for (const auto& slot : slots_) relabel(*slot);
}

void PaneSlots::relabel(PaneSlot& slot) const {
  // The label has to be set first, since is_named compares against it.
  slot.label = pool_entry_label(slot.source, slot.own_label, names_);
  // A brain of this machine has its name from the pool, as its own label. That of a server far away
  // is only its address.
  slot.is_named =
      slot.label != (is_local(slot.source) ? source_display_label(slot.source) : slot.own_label);
}

PaneSlot* PaneSlots::find(SlotId id) const {
  auto place = std::ranges::find_if(slots_, [&](const auto& slot) { return slot->id == id; });
  return place == slots_.end() ? nullptr : place->get();
}

PaneSlot* PaneSlots::find(const SourceKind& source) const {
  // Sources match by where they lead, so a slot found this way keeps the source and key it was
  // made with.
  auto place = std::ranges::find_if(
      slots_, [&](const auto& slot) { return leads_to_same(slot->source, source); });
  return place == slots_.end() ? nullptr : place->get();
}

PaneMeta PaneSlots::count_calls() const {
  PaneMeta sum;
  for (const auto& slot : slots_) {
    // Counts left in a slot that is connecting again are passed over: 2 waiting in a connected
    // slot and 3 in that one give 2.
    if (!slot->connected()) continue;
    sum.waiting += slot->calls.waiting;
    sum.waiting_new += slot->calls.waiting_new;
  }
  return sum;
}

}  // namespace corvel
