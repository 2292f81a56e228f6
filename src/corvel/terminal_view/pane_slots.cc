#include "corvel/terminal_view/pane_slots.h"

#include <algorithm>

#include "corvel/servers/source.h"

namespace corvel {

void PaneSlot::reset() {
  ++past_workers;
  session_events = {};
  worker_events = {};
  worker.reset();
  rows.clear();
  calls = {};
  sent_size.reset();
  state = SlotState::Idle{};
}

SlotId PaneSlots::seed(const std::vector<PoolEntry>& pool, const SourceKind& primary) {
  for (const PoolEntry& entry : pool) ensure(entry.source, entry.label, true);
  return ensure(primary, {}, pool_contains_source(pool, primary)).id;
}

PaneSlot& PaneSlots::ensure(const SourceKind& source, const std::string& label, bool pooled) {
  auto place =
      std::ranges::find_if(slots_, [&](const auto& slot) { return slot->source == source; });
  if (place == slots_.end()) {
    auto id = static_cast<SlotId>(slots_.size() + 1);
    place = slots_.insert(
        slots_.end(), std::make_unique<PaneSlot>(PaneSlot{.id = id,
                                                          .source = source,
                                                          .key = source_key(source),
                                                          .label = source_display_label(source)}));
  }
  PaneSlot& slot = **place;
  if (!label.empty()) slot.label = label;
  slot.is_named = slot.label != source_display_label(source);
  slot.pooled = pooled;
  return slot;
}

PaneSlot* PaneSlots::find(SlotId id) const {
  auto place = std::ranges::find_if(slots_, [&](const auto& slot) { return slot->id == id; });
  return place == slots_.end() ? nullptr : place->get();
}

PaneMeta PaneSlots::count_calls() const {
  PaneMeta sum;
  for (const auto& slot : slots_) {
    sum.waiting += slot->calls.waiting;
    sum.waiting_new += slot->calls.waiting_new;
  }
  return sum;
}

}  // namespace corvel
