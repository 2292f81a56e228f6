/*
 * Moves element states from the last frame's map into the one being built when they are asked for
 * or reused. Swapping the maps at the end of a frame then leaves behind what nobody carried over.
 */
#include "vantor/app/element_state.h"

#include "base/fatal.h"

namespace vantor {

void ElementStates::carry_over(const ElementStateKey& key) {
  auto found = last_.find(key);
  // Extracting moves the map's node itself, so the entry is neither copied nor allocated anew.
  if (found != last_.end()) building_.insert(last_.extract(found));
}

std::shared_ptr<void>& ElementStates::enter(const ElementStateKey& key) {
  accessed_.push_back(key);
  auto found = building_.find(key);
  if (found != building_.end()) return found->second;
  carry_over(key);
  return building_[key];
}

void* ElementStates::find_entry(const ElementStateKey& key) {
  for (Map* map : {&building_, &last_}) {
    if (auto found = map->find(key); found != map->end()) return found->second.get();
  }
  return nullptr;
}

void ElementStates::reuse(size_t start, size_t end) {
  if (start > end || end > last_accessed_.size())
    base::fatal("no element states from {} to {} in the last frame", start, end);
  for (size_t i = start; i < end; ++i) {
    accessed_.push_back(last_accessed_[i]);
    carry_over(last_accessed_[i]);
  }
}

void ElementStates::finish_frame() {
  // After the swap, `building_` holds the states that weren't carried over; clearing it destroys
  // them.
  last_.swap(building_);
  building_.clear();
  last_accessed_.swap(accessed_);
  accessed_.clear();
}

}  // namespace vantor
