/*
 * Checks the tree's draw orders on chosen pairs, on touching edges and against a plain comparison
 * with all earlier rectangles. The order of the insertions matters, since a rectangle is judged
 * only by those that went into the same tree before it.
 */
#include "vantor/scene/bounds_tree.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

namespace vantor {
namespace {

TEST(BoundsTree, WhatOverlapsComesLaterUnlessItsKindIsDrawnLaterAnyway) {
  using enum PrimitiveKind;
  struct Case {
    PrimitiveKind below;
    PrimitiveKind kind;
    PrimitiveKind shares_with;
    uint32_t order;
  };
  // In the third row the sprite may share with kinds up to Underline, which includes Quad, so
  // order 1 is enough. In the fourth the kind below is higher than Underline, so the order rises
  // to 2.
  const Case cases[] = {{Quad, Quad, Quad, 1},
                        {Quad, Shadow, Shadow, 2},
                        {Quad, MonochromeSprite, Underline, 1},
                        {MonochromeSprite, MonochromeSprite, Underline, 2},
                        {MonochromeSprite, PolychromeSprite, MonochromeSprite, 1}};
  for (const Case& c : cases) {
    BoundsTree tree;
    EXPECT_EQ(tree.insert({{0, 0}, {10, 10}}, c.below, c.below), 1u) << "the first of all";
    EXPECT_EQ(tree.insert({{5, 5}, {10, 10}}, c.kind, c.shares_with), c.order)
        << name_of(c.kind) << " over " << name_of(c.below);
  }
}

TEST(BoundsTree, TouchingIsNoOverlap) {
  using enum PrimitiveKind;
  BoundsTree tree;
  EXPECT_EQ(tree.insert({{0, 0}, {10, 10}}, Quad, Quad), 1u);
  // A shadow over a quad would get order 2, so 1 shows that the common edge doesn't count.
  EXPECT_EQ(tree.insert({{10, 0}, {10, 10}}, Shadow, Shadow), 1u);
  EXPECT_EQ(tree.insert({{0, 10}, {20, 10}}, Shadow, Shadow), 1u);
  // This one reaches from 9 to 11 both ways and so overlaps all three; the quad among them forces
  // order 2.
  EXPECT_EQ(tree.insert({{9, 9}, {2, 2}}, Shadow, Shadow), 2u);
}

TEST(BoundsTree, ThousandsOfRectanglesGetTheOrdersThatComparingAllGives) {
  struct Inserted {
    Bounds bounds;
    uint32_t order;
    PrimitiveKind kind;
  };
  // The fixed seed gives the same rectangles in every run.
  std::mt19937 random(7);
  auto length = [&](int most) {
    return static_cast<float>(random() % static_cast<unsigned>(most));
  };
  BoundsTree tree;
  std::vector<Inserted> all;
  for (int i = 0; i < 3000; ++i) {
    // Adding 1 keeps the sides between 1 and 40, as insert wants no empty rectangles.
    Bounds bounds{{length(900), length(600)}, {1 + length(40), 1 + length(40)}};
    auto kind = static_cast<PrimitiveKind>(random() % primitive_kinds);
    // The tree's orders start at 1, so 0 stands for no overlap.
    std::pair<uint32_t, PrimitiveKind> highest{0, PrimitiveKind::Shadow};
    for (const Inserted& other : all) {
      if (!bounds.intersect(other.bounds).is_empty())
        highest = std::max(highest, {other.order, other.kind});
    }
    uint32_t expected = highest.first == 0 ? 1 : highest.first + (kind < highest.second ? 1 : 0);
    ASSERT_EQ(tree.insert(bounds, kind, kind), expected) << "rectangle " << i;
    all.push_back({bounds, expected, kind});
  }
}

}  // namespace
}  // namespace vantor
