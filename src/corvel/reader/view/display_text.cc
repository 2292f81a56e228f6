/*
 * Builds the string that is drawn and notes a shift behind each picture or padding. Both
 * conversions look up the last shift at or before a place and apply its difference, so shifts must
 * be added in order.
 */
#include "corvel/reader/view/display_text.h"

#include <algorithm>

namespace corvel {

DisplayText::DisplayText(std::string_view source, std::span<const RowForm::Padding> paddings) {
  text_.reserve(source.size());
  size_t at = 0;
  for (const RowForm::Padding& padding : paddings) {
    // The source is cut at the padding but not at its front, so `at` remains an offset in the
    // whole row.
    add(source.substr(0, padding.place), at);
    at = padding.place;
    text_.append(padding.columns, ' ');
    shifts_.push_back({at, text_.size()});
  }
  add(source, at);
}

void DisplayText::add(std::string_view source, size_t at) {
  while (at < source.size()) {
    size_t next = std::min(source.find_first_of("\t\r\x1B", at), source.size());
    text_ += source.substr(at, next - at);
    if (next == source.size()) break;
    text_ += source[next] == '\t' ? "    " : source[next] == '\r' ? "␍" : "␛";
    at = next + 1;
    shifts_.push_back({at, text_.size()});
  }
}

size_t DisplayText::to_display(size_t source) const {
  auto after = std::ranges::upper_bound(shifts_, source, {}, &Shift::source);
  if (after == shifts_.begin()) return source;
  return source - after[-1].source + after[-1].display;
}

size_t DisplayText::to_source(size_t display) const {
  auto after = std::ranges::upper_bound(shifts_, display, {}, &Shift::display);
  size_t source = display;
  if (after != shifts_.begin()) source = display - after[-1].display + after[-1].source;
  // Keeps a place within a picture from passing its character. "a\tb" is drawn as "a    b" with
  // the shift {2, 5}: place 3, among the blanks, gives min(3, 2 - 1) = 1, the tab.
  return after == shifts_.end() ? source : std::min(source, after->source - 1);
}

}  // namespace corvel
