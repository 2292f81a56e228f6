// The characters that a row is drawn with. Some that would not be seen have a picture: a tab is
// four spaces, CR and ESC have signs of their own.
#pragma once
#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/reader/row_form.h"

namespace corvel {

class DisplayText {
 public:
  DisplayText() = default;
  /// `paddings` are blanks before some places of the row, in their order.
  explicit DisplayText(std::string_view source, std::span<const RowForm::Padding> paddings = {});

  const std::string& text() const { return text_; }
  size_t to_display(size_t source) const;
  /// A place within a picture is that of the character that it stands for.
  size_t to_source(size_t display) const;

 private:
  /// From here on, offsets in the row and in what is drawn differ by as much as these two.
  struct Shift {
    size_t source;
    size_t display;
  };

  void add(std::string_view source, size_t at);

  std::string text_;
  std::vector<Shift> shifts_;
};

}  // namespace corvel
