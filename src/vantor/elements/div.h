// The box that views are made of. It holds other elements, is laid out and styled like
// a box of CSS, and reacts to the pointer and the keyboard.
//
//   div().id("save").row().gap(6).px(12).rounded(4).bg(accent).hover(style().bg(lit))
//       .child("Save").on_click(cx.listener(...))
//
// The steps are in styled.h and interactive.h.
#pragma once
#include <optional>
#include <ranges>
#include <string>
#include <utility>

#include "vantor/elements/interactive.h"
#include "vantor/elements/text.h"

namespace vantor {

class Div final : public Element, public Interactive<Div> {
 public:
  Div& child(const AnyElement& child) {
    children_.push_back(element_arena(), child);
    return *this;
  }
  Div& child(SharedText text) { return child(vantor::text(std::move(text))); }
  Div& maybe_child(const std::optional<AnyElement>& child) {
    return child ? this->child(*child) : *this;
  }
  /// Adds a whole list of elements, texts or views.
  template <std::ranges::input_range R>
  Div& children(R&& children) {
    for (auto&& each : children) child(std::forward<decltype(each)>(each));
    return *this;
  }
  /// Goes on with `f(div)` only if `condition` holds.
  template <class F>
  Div& when(bool condition, F&& f) {
    if (condition) f(*this);
    return *this;
  }
  /// Called with the places of the children once they are known: f(span<const Bounds>, Window&,
  /// App&).
  template <class F>
  Div& on_children_prepainted(F f) {
    children_listener_ = {element_arena(), std::move(f)};
    return *this;
  }

 protected:
  const ElementId* element_id() const override { return interactivity_.element_id(); }
  bool needs_path() const override { return interactivity_.needs_path(); }
  LayoutId request_layout(Window& window, App& app) override;
  void prepaint(const Bounds& bounds, Window& window, App& app) override;
  void paint(const Bounds& bounds, Window& window, App& app) override;

 private:
  ArenaList<AnyElement> children_;
  ArenaFunction<void(std::span<const Bounds>, Window&, App&)> children_listener_;
};

inline Div& div() {
  return make_element<Div>();
}

}  // namespace vantor
