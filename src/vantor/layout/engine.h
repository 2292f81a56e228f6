// The steps of the layout and how they call each other. Widths come first: a
// parent settles a child's width, and its height unless the content decides it,
// then has the child's content laid out.
#pragma once
#include <span>

#include "vantor/layout/measure.h"
#include "vantor/layout/node.h"
#include "vantor/layout/scratch.h"

namespace vantor::layout {

/// What every step needs at hand during one computation.
struct Engine {
  std::span<Node> nodes;
  Measurer& measurer;
  Scratch& scratch;

  uint32_t index(const Node& node) const { return static_cast<uint32_t>(&node - nodes.data()); }
};

/// The children of a node, for a range-for.
class Children {
 public:
  Children(const Engine& engine, const Node& parent)
      : nodes_(engine.nodes.data()), first_(parent.first_child) {}

  struct Iterator {
    Node* nodes;
    uint32_t index;

    Node& operator*() const { return nodes[index]; }
    void operator++() { index = nodes[index].next_sibling; }
    bool operator==(const Iterator& other) const { return index == other.index; }
  };
  Iterator begin() const { return {nodes_, first_}; }
  Iterator end() const { return {nodes_, Node::none}; }

 private:
  Node* nodes_;
  uint32_t first_;
};

/// An item for each child in the flow, with its `node` set.
template <class Item>
std::span<Item> take_items(const Engine& engine, const Node& parent) {
  size_t count = 0;
  for (const Node& child : Children(engine, parent)) count += is_in_flow(child);
  const std::span<Item> items = engine.scratch.take<Item>(count);
  Item* item = items.data();
  for (Node& child : Children(engine, parent)) {
    if (is_in_flow(child)) (item++)->node = &child;
  }
  return items;
}

/// Lays out a node's content, unless what is known of the node says enough.
Outcome lay_out(Engine& engine, Node& node, const Given& given);
Outcome lay_out_block(Engine& engine, Node& node, const Given& given);
Outcome lay_out_flex(Engine& engine, Node& node, const Given& given);
Outcome lay_out_grid(Engine& engine, Node& node, const Given& given);
Outcome lay_out_leaf(Engine& engine, Node& leaf, const Given& given);

// The width of a node's content in some room, without padding and border.
float flex_content_width(Engine& engine, Node& node, Available room);
float grid_content_width(Engine& engine, Node& node, Available room);
float leaf_content_width(Engine& engine, Node& leaf, Available room);

/// Whether a node's items go on in a new column where its height ends.
bool breaks_columns(const Style& style);

/// Makes a node's children stand as `node.given` asks.
void arrange(Engine& engine, Node& node);

/// Has a leaf measured for the width it ends up with, unless that was its latest
/// question.
void settle_leaf(Engine& engine, Node& leaf);

/// How far below a node's top its first text stands; unknown without any. The
/// node's `given` must be set.
float baseline(Engine& engine, Node& node);

}  // namespace vantor::layout
