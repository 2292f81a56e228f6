/*
 * Cuts text into views of its words; they point into the caller's text, which must outlive them.
 */
#include "corvel/server_jobs/words.h"

#include <algorithm>

#include "base/byte_set.h"

namespace corvel {

std::vector<std::string_view> split_words(std::string_view text) {
  constexpr base::ByteSet blanks(" \t\n\f\r");
  std::vector<std::string_view> words;
  while (!text.empty()) {
    std::string_view word = text.substr(0, blanks.find_in(text));
    // Drops the word and one blank; the last word has none, hence the minimum.
    text.remove_prefix(std::min(word.size() + 1, text.size()));
    if (!word.empty()) words.push_back(word);
  }
  return words;
}

}  // namespace corvel
