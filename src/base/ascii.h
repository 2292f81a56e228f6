// Digits and letters as names, addresses and keys have them: of ASCII only.
#pragma once

namespace base {

constexpr bool is_digit(char32_t c) {
  return c >= '0' && c <= '9';
}
constexpr bool is_ascii_letter(char32_t c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
constexpr bool is_ascii_letter_or_digit(char32_t c) {
  return is_ascii_letter(c) || is_digit(c);
}

}  // namespace base
