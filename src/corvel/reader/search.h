// Finds every occurrence of a word. The word is never a pattern.
#pragma once
#include <cstddef>
#include <stop_token>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "corvel/reader/row_table.h"

namespace corvel {

struct SearchQuery {
  std::string text;
  bool matches_case = false;
  /// In a dump: `text` has pairs of hexadecimal digits.
  bool is_hex = false;
  friend bool operator==(const SearchQuery&, const SearchQuery&) = default;
};

struct Matches {
  /// In their order.
  std::vector<Range> ranges;
  /// There are more, which nobody looked for.
  bool is_capped = false;
};
/// Or why there can be none, for the user.
using SearchOutcome = std::variant<Matches, std::string>;

inline constexpr size_t most_matches = 100'000;

// However the word repeats itself, they read the text once. They may stop in the middle: then
// nobody wants the result.

/// In valid UTF-8. Occurrences don't overlap.
SearchOutcome find_in_text(std::string_view text, const SearchQuery& query,
                           const std::stop_token& stop = {});
/// In a file's bytes. Occurrences may overlap.
SearchOutcome find_in_bytes(std::string_view bytes, const SearchQuery& query,
                            const std::stop_token& stop = {});

}  // namespace corvel
