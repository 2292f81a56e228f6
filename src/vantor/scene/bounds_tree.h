// Finds out in which order the rectangles of a frame have to be drawn: what
// overlaps something comes after it, and what overlaps nothing can come first,
// so that many of a kind can be drawn together.
//
// What is painted one after the other mostly lies side by side. So the tree simply
// follows the order of insertion: every eight rectangles have a node with the box
// around them, every eight nodes another one, and so on.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "vantor/scene/primitives.h"

namespace vantor {

class BoundsTree {
 public:
  /// Adds a rectangle that isn't empty and gives its draw order, from 1 on. Of
  /// rectangles with the same order the higher kind is drawn later, so one that
  /// lies over kinds up to `shares_with` needs no higher order than they have.
  uint32_t insert(const Bounds& bounds, PrimitiveKind kind, PrimitiveKind shares_with);

  /// Forgets everything but the memory it took.
  void clear();

 private:
  /// The left, top, right and bottom edge, the last two negated: a larger box has
  /// smaller numbers throughout, and one comparison of all four tells an overlap.
  using Box = std::array<float, 4>;

  struct Node {
    Box box;
    /// Order and kind as one number; in nodes above others the highest below them.
    uint64_t key;
  };

  /// The highest key among the nodes from `first` to `last` of a level that a
  /// rectangle overlaps, or `best` if that is higher.
  uint64_t max_overlapping(size_t level, size_t first, size_t last, const Box& limits,
                           uint64_t best) const;

  std::array<std::vector<Node>, 6> levels_;  // the rectangles, then the nodes above them
};

}  // namespace vantor
