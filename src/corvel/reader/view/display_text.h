// The characters that a row is drawn with. Some that would not be seen have a picture: a tab is
// four spaces, CR and ESC have signs of their own.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace corvel {

class DisplayText {
 public:
  DisplayText() = default;
  explicit DisplayText(std::string_view source);

  const std::string& text() const { return text_; }
  size_t to_display(size_t source) const;
  /// A place within a picture is that of the character that it stands for.
  size_t to_source(size_t display) const;

 private:
  /// From here on, the offsets differ by as much.
  struct Shift {
    size_t source;
    size_t display;
  };

  std::string text_;
  std::vector<Shift> shifts_;
};

}  // namespace corvel
