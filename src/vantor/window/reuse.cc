// Taking over what a view entered into the frame on screen, instead of drawing the
// view again.
#include <algorithm>
#include <iterator>

#include "vantor/window/cached_view.h"
#include "vantor/window/window.h"

namespace vantor {
namespace {

// Leaves the source as it is, because the window still looks up hitboxes and caption regions in
// the frame on screen, as is_pointer_within and caption_hit do.
template <class T>
void copy_to(std::vector<T>& list, std::span<T> part) {
  list.insert(list.end(), part.begin(), part.end());
}
/// The frame on screen is dropped soon: it needs nothing of this any more.
template <class T>
void move_to(std::vector<T>& list, std::span<T> part) {
  list.insert(list.end(), std::make_move_iterator(part.begin()),
              std::make_move_iterator(part.end()));
}

}  // namespace

// Notes how far each list of the next frame has grown. The values stand in the order of
// PrepaintPosition::List, by which `at` is indexed, so a new entry needs the same place in both.
PrepaintPosition Window::prepaint_position() const {
  LineLayoutIndex lines = text_system.layout_index();
  const Frame& frame = *next_frame_;
  return {{lines.lines_index, lines.wrapped_lines_index, frame.hitboxes.size(),
           frame.tooltips.size(), frame.deferred_draws.size(), frame.dispatch_tree.size(),
           element_states.accessed().size()}};
}

PaintPosition Window::paint_position() const {
  LineLayoutIndex lines = text_system.layout_index();
  const Frame& frame = *next_frame_;
  return {{lines.lines_index, lines.wrapped_lines_index, frame.scene.paint_position(),
           frame.listeners.size(), frame.text_targets.size(), frame.cursors.size(),
           frame.caption_regions.size(), element_states.accessed().size(), frame.tab_stops.size()}};
}

// Cuts the next frame back to a position taken earlier from this same frame: with 5 hitboxes and a
// position of 3, the last 2 go. The position's States entry isn't used here.
void Window::roll_back(const PrepaintPosition& position) {
  auto truncate = [&](auto& list, PrepaintPosition::List which) {
    list.erase(list.begin() + static_cast<ptrdiff_t>(position.at[which]), list.end());
  };
  truncate(next_frame_->hitboxes, PrepaintPosition::Hitboxes);
  truncate(next_frame_->tooltips, PrepaintPosition::Tooltips);
  truncate(next_frame_->deferred_draws, PrepaintPosition::DeferredDraws);
  next_frame_->dispatch_tree.truncate(position.at[PrepaintPosition::DispatchNodes]);
  text_system.truncate_layouts(
      {position.at[PrepaintPosition::Lines], position.at[PrepaintPosition::WrappedLines]});
}

// `base` has to be where the part begins in the next frame, so both callers read it before they
// append anything.
template <class Range>
void Window::reuse_states(const Range& range, const typename Range::Position& base) {
  size_t start = range.first(Range::Position::States);
  size_t end = range.last(Range::Position::States);
  element_states.reuse(start, end);
  // Views inside of the part find what is theirs where it stands now.
  for (const ElementStateKey& key : element_states.last_accessed().subspan(start, end - start)) {
    CachedViewState* view = element_states.find<CachedViewState>(key);
    if (!view) continue;
    auto& drawn = view->drawn(range);
    // Only a record from the frame just before points into the lists on screen: in frame 8 that is
    // one from frame 7. One already marked 8 is passed over and so isn't shifted twice.
    if (drawn.frame + 1 != frame_number_) continue;
    // Without a moved range the record keeps its old frame number and fails the test above in the
    // next frame.
    if (auto moved = drawn.range.moved(range.start, base)) drawn = {*moved, frame_number_};
  }
}

void Window::reuse_prepaint(const PrepaintRange& range) {
  using enum PrepaintPosition::List;
  const PrepaintPosition base = prepaint_position();
  Frame& last = *rendered_frame_;
  Frame& next = *next_frame_;
  reuse_states(range, base);
  copy_to(next.hitboxes, range.of(last.hitboxes, Hitboxes));
  move_to(next.tooltips, range.of(last.tooltips, Tooltips));
  text_system.reuse_layouts({range.first(Lines), range.first(WrappedLines)},
                            {range.last(Lines), range.last(WrappedLines)});

  auto first_node = static_cast<DispatchNodeId>(range.first(DispatchNodes));
  auto end_node = static_cast<DispatchNodeId>(range.last(DispatchNodes));
  next.dispatch_tree.reuse_nodes(last.dispatch_tree, first_node, end_node, next.arena);
  if (focus_id) {
    std::optional<DispatchNodeId> focused = next.dispatch_tree.node_for_focus(*focus_id);
    // Nodes below `base` were entered earlier in this frame and aren't part of what is taken over
    // here.
    if (focused && *focused >= base.at[DispatchNodes]) next.focus = focus_id;
  }

  for (DeferredDraw& old : range.of(last.deferred_draws, DeferredDraws)) {
    DeferredDraw& draw = next.deferred_draws.emplace_back(std::move(old));
    // What handles a deferred draw has to cope with one that has neither element nor text style.
    draw.element.reset();
    draw.text_style = nullptr;
    // Node ids shift with the tree: a parent of 12 in a part that began at 10 becomes 6 where the
    // part now begins at 4.
    draw.parent_node =
        draw.parent_node - first_node + static_cast<DispatchNodeId>(base.at[DispatchNodes]);
  }
}

void Window::reuse_paint(const PaintRange& range) {
  using enum PaintPosition::List;
  const PaintPosition base = paint_position();
  Frame& last = *rendered_frame_;
  Frame& next = *next_frame_;
  reuse_states(range, base);
  copy_to(next.cursors, range.of(last.cursors, Cursors));
  copy_to(next.caption_regions, range.of(last.caption_regions, CaptionRegions));
  move_to(next.text_targets, range.of(last.text_targets, TextFields));
  // Appended in their old order, because dispatch_pointer_event runs the list forwards to capture
  // and backwards to bubble. Each call goes to the next frame's arena, so that it doesn't depend
  // on the old one.
  for (const Listener& listener : range.of(last.listeners, Listeners)) {
    next.listeners.push_back({listener.event, listener.hitbox, listener.call.moved_to(next.arena)});
  }
  next.tab_stops.reuse(last.tab_stops, range.first(TabStops), range.last(TabStops));
  text_system.reuse_layouts({range.first(Lines), range.first(WrappedLines)},
                            {range.last(Lines), range.last(WrappedLines)});
  next.scene.replay_range(last.scene, range.first(Scene), range.last(Scene));
}

}  // namespace vantor
