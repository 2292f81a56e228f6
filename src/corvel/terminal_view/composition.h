// Text that an input method is still composing, such as "nihon" before it becomes "日本". The
// window system asks for parts of it, and counts them in UTF-16.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vantor/platform/text_input.h"

namespace corvel {

class Composition {
 public:
  const std::string& text() const { return text_; }
  bool is_empty() const { return text_.empty(); }

  void set(std::string_view text) { text_ = text; }
  /// Returns whether there was any.
  bool clear();

  /// None where nothing is being composed.
  std::optional<vantor::Utf16Range> range() const;
  /// The part that the range covers. It may reach beyond the end.
  std::string text_for_range(vantor::Utf16Range range) const;

 private:
  std::string text_;
};

}  // namespace corvel
