// UTF-8: one code point at a time, and repair of text that isn't valid.
#pragma once
#include <cstddef>
#include <string>
#include <string_view>

#include "base/temporary_text.h"

namespace base {

inline constexpr char32_t replacement_character = 0xFFFD;

struct DecodedChar {
  char32_t code = 0;
  /// Bytes taken; 0 only at the end of the text.
  size_t length = 0;
  bool valid = false;
};

/// The character at the start of `text`. Where the bytes are no character, it
/// is U+FFFD and takes the longest piece that begins like one.
DecodedChar decode_char(std::string_view text);

/// Appends the bytes of a code point; a surrogate or a number above U+10FFFF becomes U+FFFD.
void append_char(std::string& text, char32_t code);

bool is_valid_utf8(std::string_view text);
/// The text with every invalid piece replaced by U+FFFD.
std::string repair_utf8(std::string_view bytes);
/// The longest start of valid `text` that has at most `limit` bytes and splits no character.
std::string_view cut_utf8(std::string_view text, size_t limit);
std::string_view cut_utf8(TemporaryText auto&& text, size_t limit) = delete;

}  // namespace base
