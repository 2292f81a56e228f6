/*
 * Searches for "http" and accepts a place only if a full scheme and the start of a host follow,
 * and no letter or digit stands before it. The address then runs to the next white space, quote or
 * angle bracket, and loses the signs at its end that belong to the sentence.
 */
#include "corvel/reader/web_address.h"

#include <algorithm>

#include "base/trim.h"
#include "base/unicode/letters.h"
#include "base/utf8.h"

namespace corvel {

static size_t scheme_length(std::string_view text) {
  if (text.starts_with("https://")) return 8;
  return text.starts_with("http://") ? 7 : 0;
}

// `place` must be above zero. Steps back over continuation bytes to the start of the character.
static char32_t char_before(std::string_view text, size_t place) {
  size_t start = place - 1;
  while (start > 0 && (text[start] & 0xC0) == 0x80) --start;
  return base::decode_char(text.substr(start)).code;
}

static size_t address_end(std::string_view text, size_t start) {
  size_t end = start;
  while (end < text.size()) {
    const base::DecodedChar next = base::decode_char(text.substr(end));
    if (base::is_white_space(next.code) ||
        (next.length == 1 && std::string_view("\"'<>").contains(text[end])))
      break;
    end += next.length;
  }
  return end;
}

/// Dots and brackets that belong to the sentence around the address.
static std::string_view without_last_signs(std::string_view address) {
  for (std::string_view pair : {"()", "[]", "{}"}) {
    while (std::string_view(",.!:;?").contains(address.back())) address.remove_suffix(1);
    // Only closing brackets without a partner go: an end of `c_(d)).` loses the dot and one
    // bracket and keeps `c_(d)`.
    auto surplus = std::ranges::count(address, pair[1]) - std::ranges::count(address, pair[0]);
    for (; surplus > 0 && address.ends_with(pair[1]); --surplus) address.remove_suffix(1);
  }
  return address;
}

std::optional<Range> find_web_address(std::string_view text, size_t from) {
  for (size_t at = from; (at = text.find("http", at)) != text.npos; at += 4) {
    const size_t name = at + scheme_length(text.substr(at));
    if (name == at || name == text.size()) continue;
    if (at > 0 && base::is_letter_or_digit(char_before(text, at))) continue;
    // A bracket may begin the host, as in a numeric IPv6 address.
    if (text[name] != '[' && !base::is_letter_or_digit(base::decode_char(text.substr(name)).code))
      continue;
    const size_t end = address_end(text, name);
    return Range{at, at + without_last_signs(text.substr(at, end - at)).size()};
  }
  return std::nullopt;
}

}  // namespace corvel
