// The characters of a text that stand for themselves between the quotes.
#pragma once
#include <cstddef>
#include <string_view>

namespace json {

constexpr bool is_plain(char c) {
  return static_cast<unsigned char>(c) >= 0x20 && c != '"' && c != '\\';
}

/// How many there are at the start. A text can be a file of half a megabyte: many characters are
/// looked at at once.
inline size_t count_plain(std::string_view text) {
  constexpr size_t block = 64;
  size_t at = 0;
  for (; at + block <= text.size(); at += block) {
    bool all_plain = true;
    for (size_t i = at; i < at + block; ++i) all_plain &= is_plain(text[i]);
    if (!all_plain) break;
  }
  while (at < text.size() && is_plain(text[at])) ++at;
  return at;
}

}  // namespace json
