// The parts of a text that match what was typed, to mark them where the text is shown.
#pragma once
#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

#include "corvel/jump/jump_search.h"

namespace corvel {

struct MatchRange {
  size_t start = 0;
  size_t end = 0;
  friend bool operator==(const MatchRange&, const MatchRange&) = default;
};

/// Ranges of bytes in the order of the text; none touches another. Whole characters are marked.
std::vector<MatchRange> match_ranges(std::string_view text,
                                     std::span<const base::SearchWord> terms);

}  // namespace corvel
