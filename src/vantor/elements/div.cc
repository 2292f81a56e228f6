/*
 * Takes a box through layout, prepaint and paint. Style, scrolling and input are left to
 * `interactivity_`, which receives the work on the children as a function and so decides whether
 * and within what surroundings it runs.
 */
#include "vantor/elements/div.h"

#include <algorithm>

namespace vantor {

LayoutId Div::request_layout(Window& window, App& app) {
  return interactivity_.request_layout(path(), window, app, [&](const Style& style) {
    return window.request_layout(style, children_, app);
  });
}

void Div::prepaint(const Bounds& bounds, Window& window, App& app) {
  Size content;
  if (interactivity_.scrolls()) {
    std::vector<Bounds>* known = interactivity_.child_bounds();
    // Emptied first, so that index i stays child i of this frame.
    if (known) known->clear();
    // From the inside of the padding: the first child's margin is scrolled too.
    const Edges rim = interactivity_.rim(bounds, window);
    const Point start = bounds.origin + Point{rim.left, rim.top};
    for (const AnyElement& child : children_) {
      Bounds place = child.layout_bounds(window);
      // A child ending at x = 120 in a box whose inside starts at 20 needs a width of 100.
      content.width = std::max(content.width, place.right() - start.x);
      content.height = std::max(content.height, place.bottom() - start.y);
      if (known) known->push_back(place);
    }
  }
  interactivity_.prepaint(bounds, content, window, [&](Point scroll_offset) {
    Scoped offset = window.offset_by(scroll_offset);
    for (const AnyElement& child : children_) child.prepaint(window, app);
  });
  if (!children_listener_) return;
  std::vector<Bounds> places;
  // Asked for outside the function above, where this box's scroll offset no longer applies.
  for (const AnyElement& child : children_) places.push_back(child.layout_bounds(window));
  children_listener_(places, window, app);
}

void Div::paint(const Bounds& bounds, Window& window, App& app) {
  interactivity_.paint(bounds, window, app, [&] {
    for (const AnyElement& child : children_) child.paint(window, app);
  });
}

}  // namespace vantor
