// Control characters have no look of their own: text from outside that holds one isn't what it
// seems to be.
#pragma once
#include <string_view>

namespace base {

/// Those of ASCII and the second set, U+0080 to U+009F.
constexpr bool is_control(char32_t code) {
  return code < 0x20 || (code >= 0x7F && code <= 0x9F);
}
bool has_control(std::string_view text);

}  // namespace base
