// Lines of text, ready to be painted: a single one, or a paragraph that was broken
// into several. Cheap to copy; good for as long as somebody holds them.
#pragma once
#include <cstddef>
#include <expected>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "vantor/text/text_run.h"
#include "vantor/values/line_layout.h"
#include "vantor/values/shared_text.h"

namespace vantor {

struct ShapedLine {
  SharedText text;
  std::shared_ptr<const LineLayout> layout;
  DecorationRuns decoration_runs;
};

/// The glyph that a new line begins with.
struct WrapBoundary {
  size_t run_ix = 0;
  size_t glyph_ix = 0;
  friend constexpr auto operator<=>(WrapBoundary, WrapBoundary) = default;
};

struct WrappedLineLayout {
  /// The paragraph on one line.
  std::shared_ptr<const LineLayout> unwrapped_layout;
  /// One less than there are lines.
  std::vector<WrapBoundary> wrap_boundaries;
  std::optional<float> wrap_width;

  size_t len() const { return unwrapped_layout->len; }
  size_t line_count() const { return wrap_boundaries.size() + 1; }
  /// How wide the paragraph is on one line, but no more than the width that it was wrapped to.
  float width() const;
  const ShapedGlyph& glyph_at(WrapBoundary boundary) const {
    return unwrapped_layout->runs[boundary.run_ix].glyphs[boundary.glyph_ix];
  }

  /// Where a character begins, from the paragraph's top left corner; none behind the end. The place
  /// where a line was broken counts as the end of the upper one.
  std::optional<Point> position_for_index(size_t index, float line_height) const;

  /// The character at `position`, or else the end of a line that is nearest.
  using Index = std::expected<size_t, size_t>;
  Index index_for_position(Point position, float line_height) const;
  /// The same, but gives the nearest boundary between characters.
  Index closest_index_for_position(Point position, float line_height) const;
};

/// A paragraph of a text, without its line feed.
struct WrappedLine {
  SharedText text;
  std::shared_ptr<const WrappedLineLayout> layout;
  DecorationRuns decoration_runs;
};

/// Where the lines of `text` begin when none may be wider than `wrap_width`: before a
/// word if there is one to move, else in the middle of it. No more than `limit`.
std::vector<WrapBoundary> compute_wrap_boundaries(const LineLayout& layout, std::string_view text,
                                                  float wrap_width, size_t limit);

/// No line is broken inside of a word: "a-b", "x.y" and "100%" are words.
bool is_word_char(char32_t character);

}  // namespace vantor
