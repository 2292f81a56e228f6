// Ids, keys and fingerprints are written as hexadecimal digits, always the same number of them.
#pragma once
#include <algorithm>
#include <cstddef>
#include <string_view>

#include "base/ascii.h"

namespace base {

/// Exactly so many digits, with letters of either case.
constexpr bool is_hex(std::string_view text, size_t digits) {
  return text.size() == digits &&
         std::ranges::all_of(text, [](char c) { return hex_value(c).has_value(); });
}
/// The same without capital letters.
constexpr bool is_lower_hex(std::string_view text, size_t digits) {
  return is_hex(text, digits) &&
         std::ranges::none_of(text, [](char c) { return c >= 'A' && c <= 'F'; });
}

}  // namespace base
