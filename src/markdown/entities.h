// Characters that are written by a name or a number, as in HTML: "&amp;", "&#1055;".
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace markdown {

/// Adds the characters that are written at the start of a text, and tells how much of it they
/// take; 0 where there is no such name.
size_t read_entity(std::string_view text, std::string& characters);

/// The text without the backslashes that keep signs from being read, and with the characters that
/// entities stand for.
std::string unescape(std::string_view text);

/// The signs that a backslash can stand before.
constexpr bool is_ascii_punctuation(char c) {
  return (c >= '!' && c <= '/') || (c >= ':' && c <= '@') || (c >= '[' && c <= '`') ||
         (c >= '{' && c <= '~');
}

}  // namespace markdown
