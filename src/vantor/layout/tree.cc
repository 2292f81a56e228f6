/*
 * Keeps the layout tree as one flat array of nodes, linked by index from parent to first child and
 * from child to next sibling. Adding a parent links children that are already in the array and
 * notes on them and on itself what layout has to know later. Computing finds the root's width,
 * then the height that follows from it, then its position, and calls settle() for the rest. Ids
 * carry the count of clears, so one from an earlier frame is told apart.
 */
#include "vantor/layout/tree.h"

#include <utility>

#include "base/fatal.h"
#include "vantor/layout/settle.h"
#include "vantor/layout/sizes.h"

namespace vantor::layout {
namespace {

bool is_part(Length length) {
  return length.kind == Length::Kind::Fraction;
}

/// Whether something about a child follows from the height of its parent.
bool minds_parent_height(const Style& style) {
  return takes_part_of_height(style) || is_part(style.inset.top) || is_part(style.inset.bottom) ||
         is_part(style.flex_basis);
}

bool joins_margins(const Style& parent, const Node& child) {
  return parent.display == Display::Block && child.style.display == Display::Block &&
         child.style.position == Position::Relative && !child.is_leaf && !scrolls(child.style);
}

}  // namespace

// Defined here because the header only declares Node, and the vector needs the full type to
// destroy its elements.
LayoutTree::LayoutTree() = default;
LayoutTree::~LayoutTree() = default;

NodeId LayoutTree::add(const Style& style, std::span<const NodeId> children) {
  const NodeId id = append(style);
  Node& node = nodes_.back();
  node.minds_whole_height = is_part(style.row_gap);
  const bool settles_heights = style.display == Display::Flex && is_column(style.flex_direction);
  // Points at the index to fill next: first the parent's first_child, then each child's
  // next_sibling. It stays valid because nothing is appended during the loop.
  uint32_t* link = &node.first_child;
  for (const NodeId child_id : children) {
    *link = index(child_id);
    Node& child = nodes_[*link];
    // A node has a single next_sibling, so a child listed twice, even by the same parent, would
    // break a chain.
    if (std::exchange(child.has_parent, true)) base::fatal("a layout node got a second parent");
    child.joins_margins = joins_margins(style, child);
    node.has_absolute_child |= is_absolute(child);
    // In a flex column a child's own dependence on a height passes up to the parent; elsewhere
    // only what the child's style takes from this parent's height counts.
    node.minds_whole_height |=
        minds_parent_height(child.style) || (settles_heights && child.minds_whole_height);
    link = &child.next_sibling;
  }
  return id;
}

NodeId LayoutTree::add_leaf(const Style& style, void* content) {
  const NodeId id = append(style);
  nodes_.back().is_leaf = true;
  nodes_.back().content = content;
  return id;
}

void LayoutTree::compute(NodeId root, const AvailableSpace& space, Measurer& measurer) {
  Engine engine = {nodes_, measurer, scratch_};
  Node& node = nodes_[index(root)];
  const auto settled = [](Available available) {
    return available.kind == Available::Kind::Pixels ? available.pixels : unknown;
  };
  const Room room = {settled(space.width), settled(space.height)};
  const ResolvedBox box = resolve(node.style, room);
  const bool fills = known(room.width);
  const float width =
      fills ? block_width(engine, node, box, room) : free_width(engine, node, box, space.width);
  const Height height = find_height(engine, node, box, width, room);
  const float x = fills ? block_x(box, width, room) : known_or(box.margin.left, 0);
  node.box = {x, known_or(box.margin.top, 0), width, height.value};
  node.given = {width, height.value, known_or(room.width, 0), height.whole};
  shift_by_inset(node, room);
  settle(engine, node);
}

Box LayoutTree::box(NodeId id) const {
  return nodes_[index(id)].pixels;
}

Box LayoutTree::exact_box(NodeId id) const {
  const Node& node = nodes_[index(id)];
  const Box& box = node.box;
  return {box.x + node.shift.width, box.y + node.shift.height, box.width, box.height};
}

void LayoutTree::clear() {
  nodes_.clear();
  ++clears_;
}

NodeId LayoutTree::append(const Style& style) {
  nodes_.emplace_back(style);
  // The clears fill the high half, the position the low half: the third node after one clear is 1
  // << 32 | 2.
  return NodeId{uint64_t{clears_} << 32 | (nodes_.size() - 1)};
}

uint32_t LayoutTree::index(NodeId id) const {
  const uint64_t number = std::to_underlying(id);
  const auto index = static_cast<uint32_t>(number);
  if (number >> 32 != clears_ || index >= nodes_.size()) {
    base::fatal("a layout node was used after its tree was cleared");
  }
  return index;
}

}  // namespace vantor::layout
