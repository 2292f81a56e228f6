/*
 * Breaks a shaped paragraph into lines without shaping it again, and translates between byte
 * indices of its text and points in the wrapped result. The glyphs stay on the one long line they
 * were shaped on; wrapping only notes which of them begin a new line. The lookups turn a point's y
 * into a line, then add or subtract the x at which that line begins, and leave the rest to the
 * unwrapped layout.
 */
#include "vantor/text/wrapped_line.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/utf8.h"

namespace vantor {

// ---- Where to break ----

bool is_word_char(char32_t character) {
  auto in = [&](char32_t first, char32_t last) { return character >= first && character <= last; };
  if (in('0', '9') || in('a', 'z') || in('A', 'Z')) return true;
  if (in(0xC0, 0x24F) || in(0x400, 0x4FF)) return true;  // Latin with accents, Cyrillic
  // A character in none of these sets, such as "(" or an ideograph, may begin a line even with no
  // space before it.
  constexpr std::u32string_view others = U"#$%',-.:=@^_~\u22EF";
  return others.contains(character);
}

std::vector<WrapBoundary> compute_wrap_boundaries(const LineLayout& layout, std::string_view text,
                                                  float wrap_width, size_t limit) {
  struct Break {
    WrapBoundary at;
    float x = 0;
  };
  std::vector<WrapBoundary> boundaries;
  std::optional<Break> candidate;
  Break line_start;
  bool seen_word = false;
  char32_t previous = 0;

  // The first glyph of a character, and where the next character begins.
  auto look_at = [&](const Break& glyph, size_t index, float next_x) {
    // `substr` throws when it starts behind the end, so the index is held to the text's size.
    char32_t character = base::decode_char(text.substr(std::min(index, text.size()))).code;
    if (character == '\n') return true;
    // A word may move only as a whole, so its place counts after a space alone. In "foo(bar)" the
    // place before "(" is noted, but not the one before "b". Until something other than a space
    // was seen, there is no candidate.
    if (seen_word && (is_word_char(character) ? previous == ' ' : character != ' '))
      candidate = glyph;
    if (character != ' ') seen_word = true;
    previous = character;

    // Spaces may stand out at the end of a line: none begins one.
    bool fits = character == ' ' || next_x - line_start.x <= wrap_width;
    // The first glyph of a line stays there even if it is too wide; otherwise the same break would
    // be made again and the line would be empty.
    if (fits || glyph.at <= line_start.at) return true;
    if (boundaries.size() >= limit) return false;
    // "one two three" at 5 pixels a character and a width of 35: the "t" of "three" would end at
    // 45, so the line breaks at its x of 40, and what follows is measured from there.
    line_start = candidate.value_or(glyph);
    candidate.reset();
    boundaries.push_back(line_start.at);
    return true;
  };

  // How wide a character is shows only where the next one begins, so one glyph is held back; the
  // last is measured against the layout's width.
  std::optional<Break> glyph;
  size_t index = 0;
  for (size_t run_ix = 0; run_ix < layout.runs.size(); ++run_ix) {
    const auto& glyphs = layout.runs[run_ix].glyphs;
    for (size_t glyph_ix = 0; glyph_ix < glyphs.size(); ++glyph_ix) {
      // A letter keeps its accents.
      if (glyph && glyphs[glyph_ix].index == index) continue;
      float x = glyphs[glyph_ix].position.x;
      if (glyph && !look_at(*glyph, index, x)) return boundaries;
      glyph = {{run_ix, glyph_ix}, x};
      index = glyphs[glyph_ix].index;
    }
  }
  if (glyph) look_at(*glyph, index, layout.width);
  return boundaries;
}

// ---- Places in a wrapped line ----

float WrappedLineLayout::width() const {
  return std::min(unwrapped_layout->width, wrap_width.value_or(unwrapped_layout->width));
}

std::optional<Point> WrappedLineLayout::position_for_index(size_t index, float line_height) const {
  size_t line_start = 0;
  for (size_t line = 0; line < line_count(); ++line) {
    bool is_last = line == wrap_boundaries.size();
    size_t line_end = is_last ? len() : glyph_at(wrap_boundaries[line]).index;
    if (index <= line_end) {
      float x = unwrapped_layout->x_for_index(index) - unwrapped_layout->x_for_index(line_start);
      return Point{x, static_cast<float>(line) * line_height};
    }
    line_start = line_end;
  }
  return std::nullopt;
}

namespace {

size_t line_at(float y, float line_height) {
  float line = y / line_height;
  // Written as a negation so that NaN, as from 0 / 0, also gives the first line.
  if (!(line > 0)) return 0;
  // Converting a float that `size_t` can't hold is undefined, so a huge or infinite quotient is
  // cut off before the cast.
  constexpr float limit = 1 << 30;
  return static_cast<size_t>(std::min(line, limit));
}

/// The place in the paragraph's one long line, or the end of a wrapped one.
std::expected<float, size_t> unwrapped_x(const WrappedLineLayout& layout, Point position,
                                         float line_height) {
  const auto& boundaries = layout.wrap_boundaries;
  size_t line = line_at(position.y, line_height);
  if (line > boundaries.size()) return std::unexpected(0);

  size_t start = 0;
  float start_x = 0;
  if (line > 0) {
    const ShapedGlyph& first = layout.glyph_at(boundaries[line - 1]);
    start = first.index;
    start_x = first.position.x;
  }
  size_t end = layout.len();
  float end_x = layout.unwrapped_layout->width;
  if (line < boundaries.size()) {
    const ShapedGlyph& next = layout.glyph_at(boundaries[line]);
    end = next.index;
    end_x = next.position.x;
  }

  float x = position.x + start_x;
  if (x < start_x) return std::unexpected(start);
  if (x >= end_x) return std::unexpected(end);
  return x;
}

}  // namespace

WrappedLineLayout::Index WrappedLineLayout::index_for_position(Point position,
                                                               float line_height) const {
  auto x = unwrapped_x(*this, position, line_height);
  if (!x) return std::unexpected(x.error());
  return unwrapped_layout->index_for_x(*x).value_or(len());
}

WrappedLineLayout::Index WrappedLineLayout::closest_index_for_position(Point position,
                                                                       float line_height) const {
  auto x = unwrapped_x(*this, position, line_height);
  if (!x) return std::unexpected(x.error());
  return unwrapped_layout->closest_index_for_x(*x);
}

}  // namespace vantor
