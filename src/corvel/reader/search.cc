/*
 * Finds words by the Knuth-Morris-Pratt method. A `Finder` takes the text one symbol at a time and
 * remembers how much of the word the last symbols match, so a failed match never makes it go back.
 * Text in which case matters, and dumps, go through `find_bytes`; text in any case goes through
 * `find_in_any_case`, which compares folded code points. Both gather ranges with `add`, which ends
 * the search at `most_matches`. The two public functions answer an empty query themselves, because
 * a `Finder` needs at least one symbol.
 */
#include "corvel/reader/search.h"

#include <unicode/uchar.h>

#include <array>
#include <cstdint>

#include "base/ascii.h"
#include "base/trim.h"
#include "base/utf8.h"

namespace corvel {

namespace {

/// Knows how much of the word the last symbols were, so that none is read again.
template <class Symbol>
class Finder {
 public:
  // The word is matched against itself to fill `shorter_`. For "abab" the entries for lengths 0 to
  // 4 are 0, 0, 0, 1, 2: the whole word ends with "ab", which is also how it begins. The word must
  // not be empty, as `take` reads its first symbol.
  explicit Finder(std::vector<Symbol> word) : word_(std::move(word)), shorter_(word_.size() + 1) {
    for (size_t end = 1, length = 0; end < word_.size(); ++end) {
      while (length > 0 && word_[end] != word_[length]) length = shorter_[length];
      if (word_[end] == word_[length]) ++length;
      shorter_[end + 1] = length;
    }
  }

  /// Whether the word ends with this symbol.
  bool take(Symbol symbol) {
    // After a whole match there is no next symbol to compare, so it falls back first. This is also
    // what finds overlaps: "abab" in "ababab" is found at 0 and at 2.
    if (found_ == word_.size()) found_ = shorter_[found_];
    while (found_ > 0 && word_[found_] != symbol) found_ = shorter_[found_];
    if (word_[found_] == symbol) ++found_;
    return found_ == word_.size();
  }
  void start_anew() { found_ = 0; }

 private:
  // Must stay ahead of `shorter_`, whose size is computed from it during construction.
  const std::vector<Symbol> word_;
  /// For each length of a beginning: the longest shorter one that it ends with.
  std::vector<size_t> shorter_;
  size_t found_ = 0;
};

/// False where there are enough.
bool add(Matches& matches, Range range) {
  // The flag is set by the match after the last one kept: exactly `most_matches` occurrences are
  // not capped, one more is.
  matches.is_capped = matches.ranges.size() == most_matches;
  if (!matches.is_capped) matches.ranges.push_back(range);
  return !matches.is_capped;
}

// The stop token is asked once in 65536 bytes, and at place 0, so a search stopped before it began
// reads nothing.
constexpr size_t step = 1 << 16;
bool is_stopped(size_t at, const std::stop_token& stop) {
  return at % step == 0 && stop.stop_requested();
}

// `fold` turns one byte into one byte, so the match is as long as the word: three bytes that end
// with the byte at 7 give {5, 8}.
Matches find_bytes(std::string_view text, std::string_view word, char (*fold)(char),
                   bool may_overlap, const std::stop_token& stop) {
  std::vector<char> folded;
  for (char c : word) folded.push_back(fold(c));
  Finder<char> finder(std::move(folded));
  Matches matches;
  for (size_t at = 0; at < text.size() && !is_stopped(at, stop); ++at) {
    if (!finder.take(fold(text[at]))) continue;
    if (!add(matches, {at + 1 - word.size(), at + 1})) break;
    if (!may_overlap) finder.start_anew();
  }
  return matches;
}

char same(char c) {
  return c;
}

// Folds one code point to one code point, so a match has as many characters as the word, which
// `start_of` relies on. "ß" therefore doesn't match "ss". The table is filled on the first call
// and covers what UTF-8 writes in one or two bytes.
char32_t fold_case(char32_t code) {
  static const auto frequent = [] {
    std::array<char16_t, 0x800> table{};
    for (UChar32 c = 0; c < 0x800; ++c)
      table[static_cast<size_t>(c)] = static_cast<char16_t>(u_foldCase(c, U_FOLD_CASE_DEFAULT));
    return table;
  }();
  if (code < frequent.size()) return frequent[code];
  return static_cast<char32_t>(u_foldCase(static_cast<UChar32>(code), U_FOLD_CASE_DEFAULT));
}

Matches find_in_any_case(std::string_view text, std::string_view word,
                         const std::stop_token& stop) {
  std::vector<char32_t> folded;
  for (size_t at = 0; at < word.size();) {
    base::DecodedChar next = base::decode_char(word.substr(at));
    folded.push_back(fold_case(next.code));
    at += next.length;
  }
  const size_t length = folded.size();
  Finder<char32_t> finder(std::move(folded));
  // The same letter may have more bytes in one case than in the other.
  auto start_of = [&](size_t end) {
    // Counts characters back from the end. The Kelvin sign has three bytes and folds to "k": found
    // by the word "k" and ending at 3, it starts at 0, where the word's own size would give 2.
    for (size_t i = 0; i < length; ++i) {
      do --end;
      while ((text[end] & 0xC0) == 0x80);
    }
    return end;
  };
  Matches matches;
  // `at` moves by whole characters and may jump over a multiple of `step`, so a threshold is used
  // in place of `is_stopped`.
  size_t next_look = step;
  for (size_t at = 0; at < text.size();) {
    auto first = static_cast<unsigned char>(text[at]);
    char32_t code = first;
    size_t bytes = 1;
    // Two-byte characters are decoded in place: D0 9F gives 0x10 << 6 | 0x1F, which is 0x41F. The
    // second byte is read without a look at the size, which needs the valid UTF-8 that the header
    // asks for.
    if (first >= 0xC0 && first < 0xE0) {
      code = char32_t{first & 0x1Fu} << 6 | (text[at + 1] & 0x3Fu);
      bytes = 2;
    } else if (first >= 0x80) {
      base::DecodedChar next = base::decode_char(text.substr(at));
      code = next.code;
      bytes = next.length;
    }
    at += bytes;
    if (finder.take(fold_case(code))) {
      if (!add(matches, {start_of(at), at})) break;
      finder.start_anew();
    }
    if (at >= next_look) {
      if (stop.stop_requested()) break;
      next_look += step;
    }
  }
  return matches;
}

/// None where it isn't pairs of digits.
std::optional<std::string> read_pairs(std::string_view text) {
  // White space is dropped wherever it stands, even within a pair: "4 8 65" is read as "4865" and
  // gives "He".
  std::string digits;
  for (size_t at = 0; at < text.size();) {
    base::DecodedChar next = base::decode_char(text.substr(at));
    if (!base::is_white_space(next.code)) digits += text.substr(at, next.length);
    at += next.length;
  }
  // Blanks alone count as no pairs, so an empty word never gets to the `Finder`.
  if (digits.empty() || digits.size() % 2) return std::nullopt;
  std::string bytes;
  for (size_t at = 0; at < digits.size(); at += 2) {
    auto high = base::hex_value(digits[at]), low = base::hex_value(digits[at + 1]);
    if (!high || !low) return std::nullopt;
    bytes += static_cast<char>(*high << 4 | *low);
  }
  return bytes;
}

}  // namespace

SearchOutcome find_in_text(std::string_view text, const SearchQuery& query,
                           const std::stop_token& stop) {
  if (query.text.empty()) return Matches();
  if (query.matches_case) return find_bytes(text, query.text, same, false, stop);
  return find_in_any_case(text, query.text, stop);
}

SearchOutcome find_in_bytes(std::string_view bytes, const SearchQuery& query,
                            const std::stop_token& stop) {
  if (query.text.empty()) return Matches();
  if (!query.is_hex) {
    // The bytes need not be valid UTF-8, so case is folded byte by byte and not by code points.
    return find_bytes(bytes, query.text, query.matches_case ? same : base::ascii_lower, true, stop);
  }
  std::optional<std::string> word = read_pairs(query.text);
  // Becomes the string of the outcome, which tells the user why nothing was searched; an empty
  // `Matches` would mean that nothing was found.
  if (!word) return "Введите пары HEX";
  return find_bytes(bytes, *word, same, true, stop);
}

}  // namespace corvel
