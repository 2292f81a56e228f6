// Letters and digits of ASCII, the same in every language: for formats, not for what people write.
#pragma once
#include <cstdint>
#include <optional>

namespace base {

constexpr char ascii_lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c;
}
constexpr bool is_ascii_letter(char c) {
  return ascii_lower(c) >= 'a' && ascii_lower(c) <= 'z';
}
constexpr bool is_ascii_digit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool is_ascii_letter_or_digit(char c) {
  return is_ascii_letter(c) || is_ascii_digit(c);
}

/// What a hexadecimal digit stands for.
constexpr std::optional<uint8_t> hex_value(char c) {
  if (is_ascii_digit(c)) return static_cast<uint8_t>(c - '0');
  char lower = ascii_lower(c);
  if (lower >= 'a' && lower <= 'f') return static_cast<uint8_t>(lower - 'a' + 10);
  return std::nullopt;
}

}  // namespace base
