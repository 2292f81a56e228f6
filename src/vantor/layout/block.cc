// Blocks: boxes one below the other, as wide as there is room. Margins between
// them join, and those of the first and last child reach out of a parent that has
// neither padding nor border there.
#include <algorithm>

#include "vantor/layout/absolute.h"
#include "vantor/layout/engine.h"
#include "vantor/layout/sizes.h"

namespace vantor::layout {
namespace {

class BlockLayout {
 public:
  BlockLayout(Engine& engine, Node& node, const Given& given)
      : engine_(engine),
        node_(node),
        given_(given),
        rim_(rim_of(node.style, given.room_width)),
        room_{inside(given.width, rim_.across()), inside(given.whole_height, rim_.down())},
        bottom_(rim_.top),
        reaches_out_(node.joins_margins && rim_.top == 0) {}

  Outcome run() {
    for (Node& child : Children(engine_, node_)) {
      if (is_in_flow(child)) place(child);
      // Where the flow would have put it.
      if (is_absolute(child)) child.box = {rim_.left, next_top(), 0, 0};
    }
    end();
    if (node_.has_absolute_child) place_absolute_children();
    return outcome_;
  }

 private:
  /// Where a box without a margin of its own would stand next.
  float next_top() const { return reaches_out_ ? bottom_ : bottom_ + margin_.total(); }

  void place(Node& child) {
    const ResolvedBox box = resolve(child.style, room_);
    const float width = block_width(engine_, child, box, room_);
    const Height height = find_height(engine_, child, box, width, room_);
    child.given = {width, height.value, room_.width, height.whole};
    const Outcome content = content_margins(child, box);

    margin_.join(known_or(box.margin.top, 0));
    margin_.join(content.margin_above);
    if (!content.is_hollow) {
      if (reaches_out_) outcome_.margin_above = margin_;
      bottom_ = next_top();
      reaches_out_ = false;
      margin_ = {};
    }
    child.box = {rim_.left + block_x(box, width, room_), next_top(), width, height.value};
    shift_by_inset(child, room_);
    bottom_ += height.value;
    margin_.join(content.margin_below);
    margin_.join(known_or(box.margin.bottom, 0));
  }

  /// The margins that reach out of a child.
  Outcome content_margins(Node& child, const ResolvedBox& box) {
    if (!child.joins_margins) return {};
    Outcome content = {.is_hollow = true};
    if (child.first_child != Node::none) {
      Given given = child.given;
      if (!known(box.height) && !known(box.ratio)) given.height = unknown;
      content = lay_out(engine_, child, given);
      if (content.height != child.given.height) content.margin_below = {};
    }
    content.is_hollow &= child.given.height == 0;
    return content;
  }

  void end() {
    const bool opens_below = node_.joins_margins && rim_.bottom == 0 && !known(given_.height);
    if (reaches_out_) {
      outcome_.margin_above = margin_;
      outcome_.is_hollow = opens_below;
    } else if (opens_below) {
      outcome_.margin_below = margin_;
    } else {
      bottom_ += margin_.total();
    }
    outcome_.height = std::max(bottom_, rim_.top) + rim_.bottom;
  }

  void place_absolute_children() {
    const Box area = absolute_area(node_, given_.width, known_or(given_.height, outcome_.height));
    for (Node& child : Children(engine_, node_)) {
      if (!is_absolute(child)) continue;
      place_absolute(engine_, node_, child, {.area = area, .whole = area, .flow = child.box});
    }
  }

  Engine& engine_;
  Node& node_;
  const Given given_;
  const Edges rim_;
  const Room room_;
  float bottom_;         // of the last box
  JoinedMargin margin_;  // since then
  bool reaches_out_;     // that margin: nothing parts it from the node's own
  Outcome outcome_;
};

}  // namespace

Outcome lay_out_block(Engine& engine, Node& node, const Given& given) {
  return BlockLayout(engine, node, given).run();
}

}  // namespace vantor::layout
