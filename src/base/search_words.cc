/*
 * Splits a typed search into words and tests a text for one of them at a time.
 */
#include "base/search_words.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/trim.h"
#include "base/utf8.h"

namespace base {

std::vector<SearchWord> search_words(std::string_view typed) {
  std::vector<SearchWord> words;
  while (!(typed = trim(typed)).empty()) {
    size_t end = 0;
    while (end < typed.size()) {
      DecodedChar next = decode_char(typed.substr(end));
      if (is_white_space(next.code)) break;
      end += next.length;
    }
    words.push_back({std::string(typed.substr(0, end))});
    typed.remove_prefix(end);
  }
  // A number typed alone keeps begins_number false, so "12" also finds "312".
  if (words.size() < 2) return words;
  for (SearchWord& word : words) word.begins_number = std::ranges::all_of(word.text, is_digit);
  return words;
}

std::string_view fit_search(std::string_view typed, std::string_view added) {
  constexpr size_t longest = 4096;
  // Without the minimum the subtraction would wrap once `typed` exceeds the limit. After 4,090
  // bytes there is room for 6.
  return cut_utf8(added, longest - std::min(typed.size(), longest));
}

bool has_word(std::string_view text, const SearchWord& word) {
  for (size_t at = text.find(word.text); at != std::string_view::npos;
       at = text.find(word.text, at + 1)) {
    // For "12" in "312 12" the match at 1 follows a digit, so the search goes on and accepts the
    // one at 4.
    if (!word.begins_number || at == 0 || !is_digit(text[at - 1])) return true;
  }
  return false;
}

}  // namespace base
