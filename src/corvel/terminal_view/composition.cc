/*
 * Converts the text to UTF-16 for each request, so that offsets and lengths are in the window
 * system's units.
 */
#include "corvel/terminal_view/composition.h"

#include <algorithm>
#include <utility>

#include "base/utf16.h"

namespace corvel {

bool Composition::clear() {
  return !std::exchange(text_, {}).empty();
}

std::optional<vantor::Utf16Range> Composition::range() const {
  if (text_.empty()) return std::nullopt;
  return vantor::Utf16Range{0, base::to_utf16(text_).size()};
}

std::string Composition::text_for_range(vantor::Utf16Range range) const {
  std::u16string text = base::to_utf16(text_);
  size_t start = std::min(range.start, text.size());
  // Never before start, so the length cannot wrap. For "日本", 1 to 9 becomes 1 to 2 and gives "本".
  size_t end = std::clamp(range.end, start, text.size());
  return base::from_utf16(std::u16string_view(text).substr(start, end - start));
}

}  // namespace corvel
