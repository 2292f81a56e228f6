// The corner of the main window where the button that closes it comes up: which places belong to
// it, and when pressing and letting go there is a click.
#pragma once
#include <cmath>
#include <optional>

#include "vantor/values/geometry.h"

namespace corvel {

/// Around the box lies a margin at its left and below; at its right the zone goes on to a
/// line of its own, above to the edge of the window.
struct CornerZone {
  static constexpr float margin = 14;
  vantor::Bounds box;
  float right = 0;

  static constexpr CornerZone of_window(float width) {
    return {.box = {{width - 44, 12}, {32, 28}}, .right = width};
  }

  constexpr vantor::Bounds bounds() const {
    return vantor::Bounds::from_corners({box.left() - margin, 0}, {right, box.bottom() + margin});
  }
};
constexpr bool corner_zone_contains(const CornerZone& zone, vantor::Point point) {
  return zone.bounds().contains(point);
}
/// In the zone, but at the right of the box or above it.
constexpr bool corner_zone_outside_box(const CornerZone& zone, vantor::Point point) {
  return zone.bounds().contains(point) && (point.x >= zone.box.right() || point.y < zone.box.top());
}

/// Where a button was pressed on an element of the overlay.
struct OverlayAnchor {
  vantor::Point press_point;
  vantor::Bounds element;

  /// Is it a click to let go here? `threshold` is how far the pointer moves before it drags.
  bool hit(const vantor::Bounds& released_on, vantor::Point point, vantor::Size threshold) const {
    vantor::Point way = point - press_point;
    return released_on == element && element.contains(point) && std::abs(way.x) < threshold.width &&
           std::abs(way.y) < threshold.height;
  }
};

}  // namespace corvel
