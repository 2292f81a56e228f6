#include "vantor/layout/settle.h"

#include <cmath>

namespace vantor::layout {
namespace {

/// Sizes that make no sense end here.
float finite(float value) {
  constexpr float most = 1e7f;  // whole numbers beyond it have no float
  return value > most ? most : value < -most ? -most : known_or(value, 0);
}

/// Rounds edges, not sizes: boxes that touch still do.
Box on_pixels(float x, float y, const Size& size) {
  const auto pixel = [](float edge) { return std::floor(edge + 0.5f); };
  return {pixel(x), pixel(y), pixel(x + size.width) - pixel(x), pixel(y + size.height) - pixel(y)};
}

}  // namespace

void settle(Engine& engine, Node& node, float parent_x, float parent_y) {
  if (node.style.display == Display::None) return;
  node.box = {finite(node.box.x), finite(node.box.y), finite(node.box.width),
              finite(node.box.height)};
  const float x = finite(parent_x + node.box.x + node.shift.width);
  const float y = finite(parent_y + node.box.y + node.shift.height);
  node.pixels = on_pixels(x, y, {node.box.width, node.box.height});
  if (node.is_leaf) {
    settle_leaf(engine, node);
    return;
  }
  arrange(engine, node);
  for (Node& child : Children(engine, node)) settle(engine, child, x, y);
}

}  // namespace vantor::layout
