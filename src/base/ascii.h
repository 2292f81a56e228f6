// Digits and letters as names, addresses and keys have them: of ASCII only, the same in every
// language.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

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
constexpr char ascii_lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c;
}
inline std::string to_ascii_lower(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = ascii_lower(c);
  return lower;
}

/// What a hexadecimal digit stands for.
constexpr std::optional<uint8_t> hex_value(char c) {
  if (is_digit(c)) return static_cast<uint8_t>(c - '0');
  char lower = ascii_lower(c);
  if (lower >= 'a' && lower <= 'f') return static_cast<uint8_t>(lower - 'a' + 10);
  return std::nullopt;
}

}  // namespace base
