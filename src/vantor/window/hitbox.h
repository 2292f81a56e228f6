// The places of a window where the pointer finds something.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "vantor/values/geometry.h"

namespace vantor {

/// No two hitboxes of a window have the same one, not even in different frames.
enum class HitboxId : uint64_t { None };

enum class HitboxBehavior : uint8_t {
  Normal,
  /// Whatever lies beneath is out of the pointer's reach.
  BlockMouse,
  /// What lies beneath can be scrolled, but doesn't count as hovered.
  BlockHover,
};

struct Hitbox {
  HitboxId id = HitboxId::None;
  Bounds bounds;
  /// What clipped it.
  Bounds content_mask;
  HitboxBehavior behavior = HitboxBehavior::Normal;

  /// Whether the part that shows has the point. Its right and lower edges belong to the neighbours.
  bool contains(Point point) const { return bounds.intersect(content_mask).contains(point); }
};

/// What lies under the pointer, the topmost first.
struct HitTest {
  std::vector<HitboxId> ids;
  /// So many of the first ones are hovered.
  size_t hover_count = 0;

  bool is_hovered(HitboxId id) const;
  /// Hovered or only beneath something that blocks hovering.
  bool is_hit(HitboxId id) const;

  friend bool operator==(const HitTest&, const HitTest&) = default;
};

/// The last hitbox lies on top.
void hit_test(std::span<const Hitbox> hitboxes, Point point, HitTest& result);

}  // namespace vantor
