/*
 * Checks the corner's geometry and its rule for clicks with fixed numbers, without a window.
 */
#include "corvel/chrome/corner.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

TEST(Corner, HasAMarginAtItsLeftAndBelow) {
  constexpr CornerZone zone{.box = {{100, 12}, {32, 28}}, .right = 140};
  struct Case {
    vantor::Point point;
    bool is_inside, is_outside_box;
  };
  // The zone spans 86 to 140 across and 0 to 54 down. Its far edges lie outside, hence 53 is in
  // and 54 is out; NAN fails the comparisons.
  const Case cases[] = {{{110, 20}, true, false},  {{86.1f, 20}, true, false},
                        {{85, 20}, false, false},  {{110, 53}, true, false},
                        {{110, 54}, false, false}, {{132, 20}, true, true},
                        {{110, 11}, true, true},   {{140, 20}, false, false},
                        {{110, -1}, false, false}, {{NAN, 20}, false, false}};
  for (const Case& c : cases) {
    EXPECT_EQ(corner_zone_contains(zone, c.point), c.is_inside) << c.point.x << ' ' << c.point.y;
    EXPECT_EQ(corner_zone_outside_box(zone, c.point), c.is_outside_box);
  }
}

TEST(Corner, TakesAPressAndReleaseInOnePlaceForAClick) {
  const vantor::Bounds badge{{100, 12}, {32, 28}};
  const OverlayAnchor anchor{.press_point = {110, 20}, .element = badge};
  // The pointer moved 3 each way, below the threshold of 4. Exactly 4, as in the next check, is
  // already a drag.
  EXPECT_TRUE(anchor.hit(badge, {113, 17}, {4, 4}));
  EXPECT_FALSE(anchor.hit(badge, {114, 20}, {4, 4})) << "that was a drag";
  EXPECT_FALSE(anchor.hit({{90, 12}, {32, 28}}, {110, 20}, {4, 4})) << "the element has moved";
}

}  // namespace
}  // namespace corvel
