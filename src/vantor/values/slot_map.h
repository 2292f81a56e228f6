// A table whose entries are named by `SlotId`s. An id never finds a later entry
// that took the same place.
#pragma once
#include <deque>
#include <optional>
#include <utility>
#include <vector>

#include "base/fatal.h"
#include "vantor/values/ids.h"

namespace vantor {

/// Entries keep their address.
template <class T, class Id>
class SlotMap {
 public:
  template <class... Args>
  Id emplace(Args&&... args) {
    uint32_t index;
    if (!free_.empty()) {
      index = free_.back();
      free_.pop_back();
    } else {
      if (slots_.size() == UINT32_MAX) base::fatal("SlotMap is full");
      index = static_cast<uint32_t>(slots_.size());
      slots_.emplace_back();
    }
    Slot& slot = slots_[index];
    slot.value.emplace(std::forward<Args>(args)...);
    ++slot.version;
    return Id{index, slot.version};
  }

  /// Null when the entry is gone.
  T* find(Id id) {
    if (id.index >= slots_.size()) return nullptr;
    Slot& slot = slots_[id.index];
    return slot.version == id.version && slot.value ? &*slot.value : nullptr;
  }
  const T* find(Id id) const { return const_cast<SlotMap*>(this)->find(id); }

  std::optional<T> remove(Id id) {
    if (!find(id)) return std::nullopt;
    Slot& slot = slots_[id.index];
    std::optional<T> value = std::exchange(slot.value, std::nullopt);
    ++slot.version;
    free_.push_back(id.index);
    return value;
  }

  /// The living entries, by place. Entries may be added and removed while somebody walks
  /// through the list.
  std::vector<Id> ids() const {
    std::vector<Id> living;
    for (uint32_t i = 0; i < slots_.size(); ++i) {
      if (slots_[i].value) living.push_back(Id{i, slots_[i].version});
    }
    return living;
  }

 private:
  struct Slot {
    std::optional<T> value;
    uint32_t version = 0;
  };

  std::deque<Slot> slots_;
  std::vector<uint32_t> free_;
};

}  // namespace vantor
