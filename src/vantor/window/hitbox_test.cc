/*
 * Runs a table of small scenes through hit_test and compares the ids found and the hover count
 * with what each scene expects.
 */
#include "vantor/window/hitbox.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace vantor {
namespace {

TEST(HitTest, FindsWhatLiesUnderThePointer) {
  using enum HitboxBehavior;
  // Also the mask of whatever box() makes, so it clips nothing there. The two cases about clipping
  // spell out their Hitbox to give it a smaller mask.
  const Bounds window{{0, 0}, {100, 100}};
  auto box = [&](uint64_t id, const Bounds& bounds, HitboxBehavior behavior = Normal) {
    return Hitbox{HitboxId{id}, bounds, window, behavior};
  };
  struct Case {
    const char* name;
    std::vector<Hitbox> boxes;
    Point point;
    std::vector<uint64_t> hit;
    size_t hovered;
  };
  const Bounds all = window;
  const Bounds corner{{0, 0}, {10, 10}};
  // Boxes are listed from the bottom up, expected ids from the top down. With 2 blocking the mouse
  // between 1 and 3, the walk ends at 2 and gives {3, 2}; blocking only hover, it gives {3, 2, 1}
  // with 2 hovered.
  const Case cases[] = {
      {"the last one lies on top", {box(1, all), box(2, corner)}, {5, 5}, {2, 1}, 2},
      {"its left and upper edges belong to it", {box(1, corner)}, {0, 0}, {1}, 1},
      {"one of two that touch", {box(1, corner), box(2, {{10, 0}, {10, 10}})}, {10, 5}, {2}, 1},
      {"not outside", {box(1, corner)}, {5, 10}, {}, 0},
      {"only what isn't clipped", {{HitboxId{1}, all, corner}}, {50, 50}, {}, 0},
      {"clipped away", {{HitboxId{1}, corner, {{20, 20}, {5, 5}}}}, {15, 15}, {}, 0},
      {"nothing beneath", {box(1, all), box(2, all, BlockMouse), box(3, all)}, {5, 5}, {3, 2}, 2},
      {"not hovered beneath",
       {box(1, all), box(2, all, BlockHover), box(3, all)},
       {5, 5},
       {3, 2, 1},
       2},
  };
  for (const Case& c : cases) {
    HitTest test;
    hit_test(c.boxes, c.point, test);
    std::vector<uint64_t> ids;
    for (HitboxId id : test.ids) ids.push_back(std::to_underlying(id));
    EXPECT_EQ(ids, c.hit) << c.name;
    EXPECT_EQ(test.hover_count, c.hovered) << c.name;
  }
}

}  // namespace
}  // namespace vantor
