#include "vantor/layout/engine.h"
#include "vantor/layout/resolved_box.h"

namespace vantor::layout {
namespace {

/// The lower edge of what was measured: a measurer tells no more of its text.
float leaf_baseline(Engine& engine, Node& leaf) {
  Given natural = leaf.given;
  natural.height = unknown;
  const float height = lay_out_leaf(engine, leaf, natural).height;
  return height - rim_of(leaf.style, natural.room_width).bottom;
}

float block_baseline(Engine& engine, Node& node) {
  for (Node& child : Children(engine, node)) {
    if (!is_in_flow(child)) continue;
    const float found = baseline(engine, child);
    if (known(found)) return child.box.y + found;
  }
  return unknown;
}

/// A container of items always has one: an item without text lends its lower edge.
float item_baseline(Engine& engine, const Node& node) {
  if (node.text_child == Node::none) return unknown;
  Node& item = engine.nodes[node.text_child];
  return item.box.y + known_or(baseline(engine, item), item.box.height);
}

}  // namespace

float baseline(Engine& engine, Node& node) {
  float found = unknown;
  if (node.is_leaf) {
    found = leaf_baseline(engine, node);
  } else {
    arrange(engine, node);
    if (!node.baseline) {
      node.baseline = node.style.display == Display::Block ? block_baseline(engine, node)
                                                           : item_baseline(engine, node);
    }
    found = *node.baseline;
  }
  // Text that is scrolled out of sight isn't lined up.
  return scrolls(node.style) && found > node.given.height ? node.given.height : found;
}

}  // namespace vantor::layout
