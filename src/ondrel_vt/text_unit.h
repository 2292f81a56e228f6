// Terminal output taken apart from either end: characters, and whatever else
// stands between them. Both directions find the same borders.
#pragma once
#include <cstddef>
#include <string_view>

namespace ondrel_vt {

/// A character. A lone byte from 0x80 to 0x9F is the control character of that
/// number, any other piece of invalid UTF-8 is U+FFFD.
struct TextUnit {
  char32_t code;
  size_t length;
};

/// The text must not be empty.
TextUnit first_unit(std::string_view text);
TextUnit last_unit(std::string_view text);

/// How many bytes at the end are the start of a character that needs more, 0 to 3.
size_t unfinished_length(std::string_view text);

}  // namespace ondrel_vt
