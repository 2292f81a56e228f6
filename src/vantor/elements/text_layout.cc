/*
 * Translates between byte indices and places in the window by walking the lines from the top,
 * adding up their bytes and heights on the way. Both directions get their lines from `drawn`,
 * which ends the process unless the text has been measured and prepainted.
 */
#include "vantor/elements/text_layout.h"

#include <algorithm>

#include "base/fatal.h"

namespace vantor {

const TextLayout::State& TextLayout::drawn() const {
  if (!state_->measured) base::fatal("measurement has not been performed");
  if (!state_->prepainted) base::fatal("prepaint has not been performed");
  return *state_;
}

std::optional<Point> TextLayout::position_for_index(size_t index) const {
  const State& state = drawn();
  Point origin = state.bounds.origin;
  size_t start = 0;
  for (const WrappedLine& line : state.lines) {
    size_t len = line.layout->len();
    if (index < start) return std::nullopt;
    // The end of a line still belongs to it: in "ab\ncd" index 2 stands behind the b, and 3 begins
    // the next line.
    if (index <= start + len) {
      std::optional<Point> place =
          line.layout->position_for_index(index - start, state.line_height);
      return place ? std::optional(origin + *place) : std::nullopt;
    }
    start += len + 1;  // the line feed
    origin.y += static_cast<float>(line.layout->line_count()) * state.line_height;
  }
  return std::nullopt;
}

WrappedLineLayout::Index TextLayout::index_for_position(Point position) const {
  const State& state = drawn();
  if (position.y < state.bounds.top()) return std::unexpected(0);
  Point origin = state.bounds.origin;
  size_t start = 0;
  for (const WrappedLine& line : state.lines) {
    float bottom = origin.y + static_cast<float>(line.layout->line_count()) * state.line_height;
    if (position.y < bottom) {
      auto index = line.layout->index_for_position(position - origin, state.line_height);
      return index ? WrappedLineLayout::Index(start + *index)
                   : std::unexpected(start + index.error());
    }
    start += line.layout->len() + 1;
    origin.y = bottom;
  }
  // `start` has counted a line feed behind the last line too: for "ab\ncd" it is 6, and the answer
  // is 5.
  return std::unexpected(start > 0 ? start - 1 : 0);
}

}  // namespace vantor
