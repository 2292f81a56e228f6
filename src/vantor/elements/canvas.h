// A place where a view paints by itself. Sized and decorated like any box; what
// `paint` paints lies between its background and its border.
//
//   canvas([](const Bounds& bounds, Window& window, App&) {
//     window.insert_quad(fill(bounds, red));
//   }).size(20)
//
// With two functions the first runs while elements find their places, where hitboxes
// are inserted, and hands its result to the second.
#pragma once
#include <optional>
#include <type_traits>
#include <utility>

#include "vantor/elements/styled.h"
#include "vantor/window/window.h"

namespace vantor {

template <class Prepaint, class Paint>
class Canvas final : public Element, public Styled<Canvas<Prepaint, Paint>> {
 public:
  Canvas(Prepaint prepaint, Paint paint)
      : prepaint_(std::move(prepaint)), paint_(std::move(paint)) {}

  StyleRefinement& base_style() { return refinement_; }

 protected:
  LayoutId request_layout(Window& window, App&) override {
    style_.refine(refinement_);
    return window.request_layout(style_);
  }
  void prepaint(const Bounds& bounds, Window& window, App& app) override {
    if (style_.display == Display::None) return;
    Scoped fade = window.fade_to(style_.opacity.value_or(1));
    result_.emplace(prepaint_(bounds, window, app));
  }
  void paint(const Bounds& bounds, Window& window, App& app) override {
    window.paint_box(style_, bounds, [&] { paint_(bounds, *result_, window, app); });
  }

 private:
  using Result = std::invoke_result_t<Prepaint&, const Bounds&, Window&, App&>;

  StyleRefinement refinement_;
  Style style_;
  Prepaint prepaint_;
  Paint paint_;
  std::optional<Result> result_;
};

/// prepaint(const Bounds&, Window&, App&) gives some value, for
/// paint(const Bounds&, value&, Window&, App&).
template <class Prepaint, class Paint>
Canvas<Prepaint, Paint>& canvas(Prepaint prepaint, Paint paint) {
  return make_element<Canvas<Prepaint, Paint>>(std::move(prepaint), std::move(paint));
}

/// paint(const Bounds&, Window&, App&)
template <class Paint>
auto& canvas(Paint paint) {
  return canvas([](const Bounds&, Window&, App&) { return true; },
                [paint = std::move(paint)](const Bounds& bounds, bool, Window& window,
                                           App& app) mutable { paint(bounds, window, app); });
}

}  // namespace vantor
