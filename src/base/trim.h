#pragma once
#include <string_view>

#include "base/temporary_text.h"

namespace base {

/// Is it white space in Unicode's sense? That includes no-break spaces and U+0085.
bool is_white_space(char32_t code);
/// The text without the white space at both ends.
std::string_view trim(std::string_view text);
std::string_view trim(TemporaryText auto&& text) = delete;

/// Is there nothing but white space?
inline bool is_blank(std::string_view text) {
  return trim(text).empty();
}

}  // namespace base
