/*
 * Passes the questions and edits of the system on to the text field that has the focus. Each
 * operation goes through `ask`, which updates the window, then the field's view, and runs the
 * operation on the handler that is lent for that time. The answer is carried out by value, and
 * stays empty where the update fails or no field is set.
 */
#include "vantor/window/text_target.h"

#include <type_traits>

#include "vantor/platform/log_error.h"

namespace vantor {

template <class F>
auto FocusedTextTarget::ask(F f) {
  using Answer = std::invoke_result_t<F, TextInputHandler&>;
  // A void operation leaves nothing to store, so a bool stands in and its callers drop it.
  // Otherwise the value-initialised optional is what comes back if `f` doesn't run.
  std::conditional_t<std::is_void_v<Answer>, bool, Answer> answer{};
  // A copy: the field may be replaced while it is used.
  log_error_with_module(app_.update_window(window_, [&, field = field](Window& window, App& app) {
    if (!field) return;
    field->update(window, app, [&](TextInputHandler& input) {
      if constexpr (std::is_void_v<Answer>) {
        f(input);
      } else {
        answer = f(input);
      }
    });
  }));
  return answer;
}

std::optional<Utf16Selection> FocusedTextTarget::selection() {
  return ask([](TextInputHandler& input) { return input.selection(); });
}

std::optional<Utf16Range> FocusedTextTarget::composition() {
  return ask([](TextInputHandler& input) { return input.composition(); });
}

std::optional<std::string> FocusedTextTarget::text_for_range(Utf16Range range) {
  return ask([&](TextInputHandler& input) { return input.text_for_range(range); });
}

void FocusedTextTarget::insert_text(std::optional<Utf16Range> range, std::string_view text) {
  ask([&](TextInputHandler& input) { input.insert_text(range, text); });
}

void FocusedTextTarget::set_composition(std::optional<Utf16Range> range, std::string_view text,
                                        std::optional<Utf16Range> selected) {
  ask([&](TextInputHandler& input) { input.set_composition(range, text, selected); });
}

void FocusedTextTarget::clear_composition() {
  ask([](TextInputHandler& input) { input.clear_composition(); });
}

std::optional<Bounds> FocusedTextTarget::composition_bounds(Utf16Range range) {
  return ask([&](TextInputHandler& input) { return input.composition_bounds(range); });
}

std::optional<size_t> FocusedTextTarget::index_for_point(Point point) {
  return ask([&](TextInputHandler& input) { return input.index_for_point(point); });
}

}  // namespace vantor
