// A frame's boxes: a tree of styles goes in, a box for each node comes out.
//
//   LayoutTree tree;
//   NodeId label = tree.add_leaf(label_style, &text);
//   NodeId row = tree.add(row_style, {&label, 1});
//   tree.compute(row, {Available::exactly(800), Available::exactly(600)}, measurer);
//   Box box = tree.box(label);
//
// Children are added before their parent. Nodes live until clear(), which keeps
// the memory: a frame like the one before allocates nothing.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "vantor/layout/geometry.h"
#include "vantor/layout/measure.h"
#include "vantor/layout/scratch.h"
#include "vantor/layout/style.h"

namespace vantor::layout {

/// Names a node until the tree is cleared. Using one that was cleared, or that
/// belongs to no node, stops the process.
enum class NodeId : uint64_t {};

struct Node;

class LayoutTree {
 public:
  LayoutTree();
  ~LayoutTree();

  NodeId add(const Style& style, std::span<const NodeId> children);
  /// A node whose content only the measurer of compute() knows. It is asked at
  /// least once for every leaf that shows, and its latest answer holds for the
  /// width that the leaf ends up with.
  NodeId add_leaf(const Style& style, void* content);

  /// Lays out a node and all below it, as a block in the given space: a width in
  /// pixels is filled, the others are as wide as the content. May run again with
  /// another space.
  void compute(NodeId root, const AvailableSpace& space, Measurer& measurer);

  /// The node's box on whole pixels, measured from the corner of the space that
  /// was computed. Boxes that touch still touch.
  Box box(NodeId id) const;
  /// The box as computed, measured from the parent's corner.
  Box exact_box(NodeId id) const;

  void clear();

 private:
  uint32_t index(NodeId id) const;
  NodeId append(const Style& style);

  std::vector<Node> nodes_;
  Scratch scratch_;
  uint32_t clears_ = 0;
};

}  // namespace vantor::layout
