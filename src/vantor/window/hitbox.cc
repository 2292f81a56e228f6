/*
 * Collects the hitboxes under a point from the topmost down; the hovered ones come first in that
 * list, so a count is enough to tell them from those that are only hit.
 */
#include "vantor/window/hitbox.h"

#include <algorithm>
#include <ranges>

namespace vantor {

bool HitTest::is_hovered(HitboxId id) const {
  auto hovered = std::span(ids).first(hover_count);
  return std::ranges::find(hovered, id) != hovered.end();
}

bool HitTest::is_hit(HitboxId id) const {
  return std::ranges::find(ids, id) != ids.end();
}

void hit_test(std::span<const Hitbox> hitboxes, Point point, HitTest& result) {
  result.ids.clear();
  result.hover_count = 0;
  bool limited = false;
  for (const Hitbox& hitbox : hitboxes | std::views::reverse) {
    if (!hitbox.contains(point)) continue;
    result.ids.push_back(hitbox.id);
    // The first box that blocks hovering is still hovered itself, so the count is taken after it
    // was added. Later ones leave the count alone.
    if (!limited && hitbox.behavior == HitboxBehavior::BlockHover) {
      result.hover_count = result.ids.size();
      limited = true;
    } else if (hitbox.behavior == HitboxBehavior::BlockMouse) {
      break;
    }
  }
  if (!limited) result.hover_count = result.ids.size();
}

}  // namespace vantor
