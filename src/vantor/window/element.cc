/*
 * Takes an element through layout, prepaint and paint for its parent, and stops the process when a
 * step comes out of order. Each step checks `phase_`, opens the element's id path, calls the
 * element's own method and moves `phase_` on. Layout leaves the path and layout id in the element,
 * and prepaint the bounds and dispatch node, for the later steps to use.
 */
#include "vantor/window/element.h"

#include "base/fatal.h"
#include "vantor/window/window.h"

namespace vantor {
namespace {

/// For an element without a path, the ids around it go on.
std::optional<Scoped<OpenPath>> enter(OpenPath& place, const std::optional<ElementPath>& path) {
  // The path stays open as long as the caller holds the result.
  if (!path) return std::nullopt;
  return std::optional<Scoped<OpenPath>>(std::in_place, place, OpenPath{*path});
}

}  // namespace

LayoutId AnyElement::request_layout(Window& window, App& app) const {
  Element& element = *element_;
  if (element.phase_ != Element::Phase::Fresh) base::fatal("must call request_layout only once");
  OpenPath& around = window.path_;
  if (const ElementId* id = element.element_id()) {
    element.path_ = around.path / *id;
  } else if (element.needs_path()) {
    // Numbered among the unnamed ones in the same place, so the element finds its state again as
    // long as their order stays the same from frame to frame.
    element.path_ = around.path / ElementId("unnamed", around.unnamed++);
  }
  auto scope = enter(around, element.path_);
  element.layout_id_ = element.request_layout(window, app);
  element.phase_ = Element::Phase::LayoutRequested;
  return element.layout_id_;
}

Size AnyElement::layout_as_root(const AvailableSpace& space, Window& window, App& app) const {
  Element& element = *element_;
  if (element.phase_ == Element::Phase::Fresh) request_layout(window, app);
  bool measured = element.phase_ == Element::Phase::Measured;
  if (!measured && element.phase_ != Element::Phase::LayoutRequested)
    base::fatal("cannot measure after painting");
  // Asking again for the same space costs no second layout: after measuring at a width of 200,
  // another 200 takes the stored result, while 300 computes anew.
  if (!measured || !(element.space_ == space))
    window.compute_layout(element.layout_id_, space, app);
  element.space_ = space;
  element.phase_ = Element::Phase::Measured;
  return window.layout_bounds(element.layout_id_).size;
}

std::optional<FocusHandle> AnyElement::prepaint(Window& window, App& app) const {
  Element& element = *element_;
  if (element.phase_ != Element::Phase::LayoutRequested &&
      element.phase_ != Element::Phase::Measured)
    base::fatal("must call request_layout before prepaint");
  Frame& frame = *window.next_frame_;
  // Focus that was there before belongs to an element outside of this one, so it is not reported.
  bool had_focus = frame.focus.has_value();
  {
    auto scope = enter(window.path_, element.path_);
    element.bounds_ = window.layout_bounds(element.layout_id_);
    // Children prepaint between push and pop, which puts their nodes under this one.
    element.dispatch_node_ = frame.dispatch_tree.push_node();
    element.prepaint(element.bounds_, window, app);
    frame.dispatch_tree.pop_node();
  }
  element.phase_ = Element::Phase::Prepainted;
  if (had_focus || !frame.focus) return std::nullopt;
  return app.focus_handle(*frame.focus);
}

std::optional<FocusHandle> AnyElement::prepaint_at(Point origin, Window& window, App& app) const {
  // In force while `prepaint` reads the bounds, for this element and those inside it.
  Scoped place(window.element_offset_, origin);
  return prepaint(window, app);
}

std::optional<FocusHandle> AnyElement::prepaint_as_root(Point origin, const AvailableSpace& space,
                                                        Window& window, App& app) const {
  layout_as_root(space, window, app);
  return prepaint_at(origin, window, app);
}

void AnyElement::paint(Window& window, App& app) const {
  Element& element = *element_;
  if (element.phase_ != Element::Phase::Prepainted) base::fatal("must call prepaint before paint");
  auto scope = enter(window.path_, element.path_);
  // Painting adds no node of its own but returns to the one made in prepaint, so that what is
  // registered now lands there.
  window.next_frame_->dispatch_tree.move_to_node(element.dispatch_node_);
  element.paint(element.bounds_, window, app);
  element.phase_ = Element::Phase::Done;
}

Bounds AnyElement::layout_bounds(const Window& window) const {
  return window.layout_bounds(element_->layout_id_);
}

LayoutId EmptyElement::request_layout(Window& window, App&) {
  return window.request_layout(Style());
}

}  // namespace vantor
