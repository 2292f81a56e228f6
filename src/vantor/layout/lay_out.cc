// What is already known of a node isn't worked out again.
#include <algorithm>

#include "vantor/layout/engine.h"

namespace vantor::layout {
namespace {

bool same(float a, float b) {
  return a == b || (!known(a) && !known(b));
}

/// Whether an earlier answer, and the places of the children that came with it,
/// also hold for `now`.
bool holds(const Node& node, const Answer& answer, const Given& now) {
  const Given& then = answer.given;
  if (then.width != now.width || then.room_width != now.room_width) return false;
  if (node.minds_whole_height && !same(then.whole_height, now.whole_height)) return false;
  if (then.height == now.height) return true;
  if (known(then.height)) return false;
  if (!known(now.height)) return same(then.most_height, now.most_height);
  if (now.height == answer.outcome.height) return true;
  // A block's children stand at its top, whatever room is left below them.
  return node.style.display == Display::Block && !node.has_absolute_child &&
         now.height > answer.outcome.height;
}

Outcome lay_out_anew(Engine& engine, Node& node, const Given& given) {
  Outcome outcome;
  node.baseline.reset();
  switch (node.style.display) {
    case Display::Block: outcome = lay_out_block(engine, node, given); break;
    case Display::Flex: outcome = lay_out_flex(engine, node, given); break;
    case Display::Grid: outcome = lay_out_grid(engine, node, given); break;
    case Display::None: break;
  }
  std::ranges::move_backward(node.answers.begin(), node.answers.end() - 1, node.answers.end());
  node.answers[0] = {given, outcome};
  node.answer_count = std::min<uint8_t>(node.answer_count + 1, node.answers.size());
  return outcome;
}

}  // namespace

Outcome lay_out(Engine& engine, Node& node, const Given& given) {
  if (node.is_leaf) return lay_out_leaf(engine, node, given);
  for (size_t i = 0; i < node.answer_count; ++i) {
    if (holds(node, node.answers[i], given)) return node.answers[i].outcome;
  }
  return lay_out_anew(engine, node, given);
}

void arrange(Engine& engine, Node& node) {
  if (node.answer_count == 0 || !holds(node, node.answers[0], node.given)) {
    lay_out_anew(engine, node, node.given);
  }
}

}  // namespace vantor::layout
