// A field for one line of text, as small as one can be: a caret at the end, and what
// an input method is composing underlined.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vantor/elements/text_layout.h"
#include "vantor/window/text_target.h"
#include "vantor/window/window.h"

namespace vantor::gallery {

class TextInput {
 public:
  using Context = EntityContext<TextInput>;

  explicit TextInput(Context& cx) : focus_(cx.app().new_focus_handle()) {}

  AnyElement render(Window& window, Context& cx);

  std::optional<Utf16Selection> selection(Window&, Context&);
  std::optional<Utf16Range> composition(Window&, Context&);
  std::optional<std::string> text_for_range(Utf16Range range, Window&, Context&);
  void insert_text(std::optional<Utf16Range> range, std::string_view text, Window&, Context& cx);
  void set_composition(std::optional<Utf16Range> range, std::string_view text,
                       std::optional<Utf16Range> selected, Window&, Context& cx);
  void clear_composition(Window&, Context& cx);
  std::optional<Bounds> composition_bounds(Utf16Range range, const Bounds& element, Window&,
                                           Context&);
  std::optional<size_t> index_for_point(Point point, Window&, Context&);

 private:
  /// Puts the text in the place of the range, or of the composition, or at the end. Gives
  /// where it begins.
  size_t replace(std::optional<Utf16Range> range, std::string_view text);

  const FocusHandle focus_;
  TextLayout layout_;
  std::string text_;
  size_t composed_from_ = std::string::npos;  // to the end; npos: nothing is being composed
};

}  // namespace vantor::gallery
