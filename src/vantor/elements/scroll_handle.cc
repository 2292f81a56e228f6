/*
 * Finds children by their place and turns a pending request into a new offset, using the layout in
 * the state that copies of a handle share.
 */
#include "vantor/elements/scroll_handle.h"

#include <algorithm>

namespace vantor {

std::optional<Bounds> ScrollHandle::bounds_for_item(size_t index) const {
  if (index >= state_->children.size()) return std::nullopt;
  return state_->children[index];
}

size_t ScrollHandle::item_at(float line) const {
  const std::vector<Bounds>& children = state_->children;
  // The last one that begins above the line, or the one behind it if the line lies between them.
  auto below = std::ranges::upper_bound(children, line, {}, &Bounds::top);
  if (below == children.begin()) return 0;
  auto index = static_cast<size_t>(below - children.begin()) - 1;
  return line <= children[index].bottom() ? index : std::min(index + 1, children.size() - 1);
}

void ScrollHandle::carry_out_request() {
  State& state = *state_;
  // The request is kept until its child exists.
  if (!state.request || state.request->index >= state.children.size()) return;
  auto [index, to_top] = *state.request;
  state.request.reset();
  const Bounds& child = state.children[index];
  const Bounds& bounds = state.bounds;
  // Moves as little as needed: a child at 120 to 140 in a view of 0 to 100 takes the offset from 0
  // to -40.
  auto reveal = [](float& offset, float start, float end, float view_start, float view_end) {
    if (start + offset < view_start) {
      offset = view_start - start;
    } else if (end + offset > view_end) {
      offset = view_end - end;
    }
  };
  if (to_top) {
    state.offset.y = bounds.top() - child.top();
  } else if (state.overflow.y == Overflow::Scroll) {
    reveal(state.offset.y, child.top(), child.bottom(), bounds.top(), bounds.bottom());
  }
  if (state.overflow.x == Overflow::Scroll)
    reveal(state.offset.x, child.left(), child.right(), bounds.left(), bounds.right());
}

}  // namespace vantor
