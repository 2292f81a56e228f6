/*
 * Gives a rectangle its draw order by finding the highest key among the earlier ones it overlaps,
 * then enters it in a tree of six levels. A key holds the order above four bits of kind, so
 * comparing keys compares orders first and kinds second. The search has to come before the entry,
 * or a rectangle would find itself.
 */
#include "vantor/scene/bounds_tree.h"

#include <algorithm>

namespace vantor {
namespace {

constexpr size_t children = 8;
constexpr int kind_bits = 4;

/// Is every number of `box` below its limit? Then the rectangles overlap.
bool all_below(const std::array<float, 4>& box, const std::array<float, 4>& limits) {
  return box[1] < limits[1] && box[3] < limits[3] && box[0] < limits[0] && box[2] < limits[2];
}

}  // namespace

uint32_t BoundsTree::insert(const Bounds& bounds, PrimitiveKind kind, PrimitiveKind shares_with) {
  Box box{bounds.left(), bounds.top(), -bounds.right(), -bounds.bottom()};
  // For edges 0 to 10 and then 5 to 15, the stored 0 is below 15 and -10 is below -5: they
  // overlap. Equal edges fail the strict comparison.
  Box limits{bounds.right(), bounds.bottom(), -bounds.left(), -bounds.top()};
  size_t top = levels_.size() - 1;
  uint64_t below = max_overlapping(top, 0, levels_[top].size(), limits, 0);

  uint32_t order = 1;
  if (below) {
    auto kind_below = static_cast<PrimitiveKind>(below & ((1 << kind_bits) - 1));
    order = static_cast<uint32_t>(below >> kind_bits) + (shares_with < kind_below ? 1 : 0);
  }

  uint64_t key = static_cast<uint64_t>(order) << kind_bits | static_cast<uint64_t>(kind);
  size_t index = levels_[0].size();
  // Rectangle 8 gets index 1 on the second level and opens a node there; rectangles 9 to 15 widen
  // it.
  for (std::vector<Node>& level : levels_) {
    if (index == level.size()) {
      level.push_back({box, key});
    } else {
      Node& node = level[index];
      for (size_t i = 0; i < box.size(); ++i) node.box[i] = std::min(node.box[i], box[i]);
      node.key = std::max(node.key, key);
    }
    index /= children;
  }
  return order;
}

uint64_t BoundsTree::max_overlapping(size_t level, size_t first, size_t last, const Box& limits,
                                     uint64_t best) const {
  // The newest first: they tend to be the highest, which spares looking at others.
  for (size_t i = last; i-- > first;) {
    const Node& node = levels_[level][i];
    // A node's key is the highest below it, so one not above best can be skipped with its whole
    // subtree.
    if (node.key <= best || !all_below(node.box, limits)) continue;
    if (level == 0) {
      best = node.key;
    } else {
      // The last node may have fewer than eight children so far.
      size_t end = std::min((i + 1) * children, levels_[level - 1].size());
      best = max_overlapping(level - 1, i * children, end, limits, best);
    }
  }
  return best;
}

void BoundsTree::clear() {
  for (std::vector<Node>& level : levels_) level.clear();
}

}  // namespace vantor
