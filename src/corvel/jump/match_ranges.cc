/*
 * Finds the typed words in an upper-case copy of the text and leads the hits back to byte ranges
 * of the original. Both texts have a list of character edges with the same numbering, so a
 * character's number is the bridge between them.
 */
#include "corvel/jump/match_ranges.h"

#include <algorithm>

#include "base/unicode/graphemes.h"
#include "base/unicode/letter_case.h"

namespace corvel {

std::vector<MatchRange> match_ranges(std::string_view text,
                                     std::span<const base::SearchWord> terms) {
  if (terms.empty()) return {};
  // A character may have another length in upper case.
  const std::vector<size_t> edges = base::grapheme_edges(text);
  std::string upper;
  std::vector<size_t> upper_edges = {0};
  for (size_t i = 1; i < edges.size(); ++i) {
    upper += base::to_upper(text.substr(edges[i - 1], edges[i] - edges[i - 1]));
    upper_edges.push_back(upper.size());
  }

  std::vector<bool> is_marked(edges.size());
  for (const base::SearchWord& term : terms) {
    for (size_t at = upper.find(term.text); at != std::string::npos;
         at = upper.find(term.text, at + term.text.size())) {
      // Widens the hit to whole characters. In "STRASSE" the S at 5 lies in the character from 4
      // to 6, so `first` is 4, the end is 5, and "ß" is marked.
      auto first = std::ranges::upper_bound(upper_edges, at) - upper_edges.begin() - 1;
      auto end = std::ranges::lower_bound(upper_edges, at + term.text.size());
      std::fill(is_marked.begin() + first, is_marked.begin() + (end - upper_edges.begin()), true);
    }
  }

  std::vector<MatchRange> ranges;
  for (size_t i = 0; i + 1 < edges.size(); ++i) {
    if (!is_marked[i]) continue;
    // The character before has already made a range, so `back()` exists and only grows.
    if (i > 0 && is_marked[i - 1]) {
      ranges.back().end = edges[i + 1];
    } else {
      ranges.push_back({edges[i], edges[i + 1]});
    }
  }
  return ranges;
}

}  // namespace corvel
