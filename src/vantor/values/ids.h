// Names of things that come and go: an index into a table, and a version that
// tells the lives of one place apart.
#pragma once
#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>

namespace vantor {

template <class Kind>
struct SlotId {
  uint32_t index = 0;
  uint32_t version = 0;  // odd while the thing lives; 0 names nothing

  /// As logs show it.
  constexpr uint64_t number() const { return uint64_t{index} << 32 | version; }
  explicit constexpr operator bool() const { return version != 0; }
  friend constexpr auto operator<=>(SlotId, SlotId) = default;
};

using EntityId = SlotId<struct EntityKind>;
using FocusId = SlotId<struct FocusKind>;
using WindowId = SlotId<struct WindowSlotKind>;

}  // namespace vantor

template <class Kind>
struct std::hash<vantor::SlotId<Kind>> {
  size_t operator()(vantor::SlotId<Kind> id) const { return id.number() * 0xf1357aea2e62a9c5u; }
};
