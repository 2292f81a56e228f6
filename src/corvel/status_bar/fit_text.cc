/*
 * Cuts texts to a width at the edges of whole characters and builds the path's chip from texts cut
 * that way. The width comes from the caller's measuring function, so nothing here knows about
 * fonts.
 */
#include "corvel/status_bar/fit_text.h"

#include <fmt/format.h>

#include <vector>

#include "base/unicode/graphemes.h"

namespace corvel {

/// The text with `kept` of its characters, and "…" for the others.
static std::string ellipsized(std::string_view text, std::span<const size_t> edges, CutMode mode,
                              size_t kept) {
  size_t count = edges.size() - 1;
  // The tail gets the smaller half: of 5 kept characters, 3 stay in front and 2 at the end.
  size_t tail = mode == CutMode::Head ? 0 : mode == CutMode::Tail ? kept : kept / 2;
  return fmt::format("{}…{}", text.substr(0, edges[kept - tail]), text.substr(edges[count - tail]));
}

std::string fit_text_to_width(std::string_view text, float width, CutMode mode,
                              const MeasureText& measure) {
  if (measure(text) <= width) return std::string(text);
  std::vector<size_t> edges = base::grapheme_edges(text);
  size_t fits = 0;
  size_t too_many = edges.size() - 1;
  // Halves the range between a count that fits and one that doesn't, which relies on more
  // characters being wider. A count of 0 isn't measured, so "…" is returned even if it is too
  // wide.
  while (fits + 1 < too_many) {
    size_t middle = (fits + too_many) / 2;
    (measure(ellipsized(text, edges, mode, middle)) <= width ? fits : too_many) = middle;
  }
  return ellipsized(text, edges, mode, fits);
}

StatusChip status_caption_with_fitted_name(const StatusPath& path, std::span<const float> budgets,
                                           const MeasureText& measure) {
  StatusChip chip{.text = {},
                  .spans = {},
                  .action = StatusChipAction::OpenSettings,
                  .kind = StatusChipKind::Notice};
  for (size_t i = 0; i < path.segments.size(); ++i) {
    const PathSegment& segment = path.segments[i];
    if (!segment.separator.empty()) {
      chip.text += segment.separator;
      chip.spans.push_back({StatusSpanStyle::Plain, chip.text.size()});
    }
    CutMode mode = i == 0 && path.named ? CutMode::BothEnds : CutMode::Head;
    chip.text +=
        budgets.empty() ? segment.text : fit_text_to_width(segment.text, budgets[i], mode, measure);
    // Taken after the text is added, since a span's end counts the bytes of the cut text.
    chip.spans.push_back({segment.kind, chip.text.size()});
  }
  return chip;
}

}  // namespace corvel
