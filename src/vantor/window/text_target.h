// The way from the keyboard and the input method into a view. A view that takes
// text has these operations, each with the window and its context at the end, and
// offers itself while it is painted:
//
//   struct Editor {
//     std::optional<Utf16Selection> selection(Window&, EntityContext<Editor>&);
//     std::optional<Utf16Range> composition(...);
//     std::optional<std::string> text_for_range(Utf16Range range, ...);
//     void insert_text(std::optional<Utf16Range> range, std::string_view text, ...);
//     void set_composition(std::optional<Utf16Range> range, std::string_view text,
//                          std::optional<Utf16Range> selected, ...);
//     void clear_composition(...);
//     std::optional<Bounds> composition_bounds(Utf16Range range, const Bounds& element, ...);
//     std::optional<size_t> index_for_point(Point point, ...);
//   };
//   window.handle_input(focus_handle, TextTarget(editor, bounds));
//
// platform/text_input.h says what each of them means.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "vantor/app/app.h"
#include "vantor/platform/text_input.h"

namespace vantor {

namespace detail {

/// A view while it is updated.
template <class V>
class ViewTextInput final : public TextInputHandler {
 public:
  ViewTextInput(V& view, const Bounds& bounds, Window& window, EntityContext<V>& cx)
      : view_(view), bounds_(bounds), window_(window), cx_(cx) {}

  std::optional<Utf16Selection> selection() override { return view_.selection(window_, cx_); }
  std::optional<Utf16Range> composition() override { return view_.composition(window_, cx_); }
  std::optional<std::string> text_for_range(Utf16Range range) override {
    return view_.text_for_range(range, window_, cx_);
  }
  void insert_text(std::optional<Utf16Range> range, std::string_view text) override {
    view_.insert_text(range, text, window_, cx_);
  }
  void set_composition(std::optional<Utf16Range> range, std::string_view text,
                       std::optional<Utf16Range> selected) override {
    view_.set_composition(range, text, selected, window_, cx_);
  }
  void clear_composition() override { view_.clear_composition(window_, cx_); }
  std::optional<Bounds> composition_bounds(Utf16Range range) override {
    return view_.composition_bounds(range, bounds_, window_, cx_);
  }
  std::optional<size_t> index_for_point(Point point) override {
    return view_.index_for_point(point, window_, cx_);
  }

 private:
  V& view_;
  const Bounds& bounds_;
  Window& window_;
  EntityContext<V>& cx_;
};

}  // namespace detail

/// A view that takes text, and the place where it does.
class TextTarget {
 public:
  using Use = std::function<void(TextInputHandler&)>;

  template <class V>
  TextTarget(const Entity<V>& view, const Bounds& bounds)
      : view_(view), bounds_(bounds), update_(&update_view<V>) {}
  /// Where a part of a view takes it: `lend` calls what it is given with the operations.
  explicit TextTarget(std::function<void(Window&, App&, const Use&)> lend)
      : lend_(std::move(lend)) {}

  /// Calls `f` with the operations, in an update of the view.
  void update(Window& window, App& app, const Use& f) const {
    lend_ ? lend_(window, app, f) : update_(*this, window, app, f);
  }

 private:
  template <class V>
  static void update_view(const TextTarget& field, Window& window, App& app, const Use& f) {
    field.view_->downcast<V>()->update(app, [&](V& view, EntityContext<V>& cx) {
      detail::ViewTextInput<V> input(view, field.bounds_, window, cx);
      f(input);
    });
  }

  // A target has either the first three or `lend_`.
  std::optional<AnyEntity> view_;
  Bounds bounds_;
  void (*update_)(const TextTarget&, Window&, App&, const Use&) = nullptr;
  std::function<void(Window&, App&, const Use&)> lend_;
};

/// What the system is given while a text field has the focus. A window has one of
/// these, and points it to the field of its last frame.
class FocusedTextTarget final : public TextInputHandler {
 public:
  FocusedTextTarget(AsyncContext app, WindowId window) : app_(std::move(app)), window_(window) {}

  std::optional<TextTarget> field;

  std::optional<Utf16Selection> selection() override;
  std::optional<Utf16Range> composition() override;
  std::optional<std::string> text_for_range(Utf16Range range) override;
  void insert_text(std::optional<Utf16Range> range, std::string_view text) override;
  void set_composition(std::optional<Utf16Range> range, std::string_view text,
                       std::optional<Utf16Range> selected) override;
  void clear_composition() override;
  std::optional<Bounds> composition_bounds(Utf16Range range) override;
  std::optional<size_t> index_for_point(Point point) override;

 private:
  /// The answer to `f(TextInputHandler&)`; an empty one where nobody can answer.
  template <class F>
  auto ask(F f);

  AsyncContext app_;
  WindowId window_;
};

}  // namespace vantor
