// What somebody types to find something in a list: words that all have to be there. Both sides are
// folded to one case before they are compared (unicode/letter_case.h).
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "base/temporary_text.h"

namespace base {

struct SearchWord {
  std::string text;
  /// A number among other words: "12" finds "123", but not "312".
  bool begins_number = false;
  friend bool operator==(const SearchWord&, const SearchWord&) = default;
};

std::vector<SearchWord> search_words(std::string_view typed);

/// What of `added` still goes behind `typed`. A search has 4,096 bytes at most: whoever pastes a
/// log looks for none of it, and would wait for every word.
std::string_view fit_search(std::string_view typed, std::string_view added);
std::string_view fit_search(std::string_view typed, TemporaryText auto&& added) = delete;

bool has_word(std::string_view text, const SearchWord& word);

}  // namespace base
