// Control characters in text that came from elsewhere: a name that has them is no name, and in
// a title they would break the line.
#pragma once
#include <string>
#include <string_view>

#include "base/temporary_text.h"

namespace base {

/// U+0000 to U+001F and U+007F to U+009F.
constexpr bool is_control(char32_t code) {
  return code < 0x20 || (code >= 0x7F && code <= 0x9F);
}
/// Embeddings, overrides and isolates: they could make a text read as another one.
constexpr bool is_direction_control(char32_t code) {
  return (code >= 0x202A && code <= 0x202E) || (code >= 0x2066 && code <= 0x2069);
}

bool has_control(std::string_view text);

/// The text with `replacement`, which may be empty, for each unwanted character.
std::string replace_chars(std::string_view text, bool (*is_unwanted)(char32_t code),
                          std::string_view replacement);

inline std::string without_controls(std::string_view text) {
  return replace_chars(text, is_control, "");
}

/// The text with "\n", "\u{1b}" and the like where it has control characters: for names, in which
/// the user may want to see them.
std::string escape_control_chars(std::string_view text);

/// The text for a single line: a space in place of each control character and of each line and
/// paragraph separator (U+2028, U+2029).
std::string sanitize_control_chars(std::string_view text);
/// The same for what is drawn in every frame: the answer is `text` itself where nothing has to
/// be replaced, else it lies in `buffer`.
std::string_view sanitize_control_chars(std::string_view text, std::string& buffer);
std::string_view sanitize_control_chars(TemporaryText auto&& text, std::string& buffer) = delete;

}  // namespace base
