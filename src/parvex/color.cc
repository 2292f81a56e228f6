#include "parvex/color.h"

#include <array>
#include <charconv>

namespace parvex {
namespace {

/// One to four hexadecimal digits and nothing else.
std::optional<unsigned> parse_hex(std::string_view digits) {
  if (digits.empty() || digits.size() > 4) return {};
  unsigned value = 0;
  auto [end, error] = std::from_chars(digits.begin(), digits.end(), value, 16);
  if (error != std::errc() || end != digits.end()) return {};
  return value;
}

Rgb rgb_of(const std::array<uint8_t, 3>& parts) {
  return {parts[0], parts[1], parts[2]};
}

/// "rrggbb": the digits of each part are its high ones.
std::optional<Rgb> parse_digits(std::string_view text) {
  if (text.empty() || text.size() % 3 != 0) return {};
  size_t digits = text.size() / 3;
  std::array<uint8_t, 3> parts{};
  for (size_t i = 0; i < 3; ++i) {
    auto value = parse_hex(text.substr(i * digits, digits));
    if (!value) return {};
    parts[i] = static_cast<uint8_t>(digits == 1 ? *value << 4 : *value >> (4 * digits - 8));
  }
  return rgb_of(parts);
}

/// "r/g/b": each part is a fraction of the largest value that its digits can hold.
std::optional<Rgb> parse_fractions(std::string_view text) {
  std::array<uint8_t, 3> parts{};
  for (size_t i = 0; i < 3; ++i) {
    size_t slash = text.find('/');
    if ((slash == std::string_view::npos) != (i == 2)) return {};
    std::string_view digits = text.substr(0, slash);
    auto value = parse_hex(digits);
    if (!value) return {};
    parts[i] = static_cast<uint8_t>(*value * 255 / ((1u << 4 * digits.size()) - 1));
    text.remove_prefix(i == 2 ? text.size() : slash + 1);
  }
  return rgb_of(parts);
}

}  // namespace

std::optional<Rgb> parse_color(std::string_view text) {
  if (text.starts_with('#')) return parse_digits(text.substr(1));
  if (text.starts_with("rgb:")) return parse_fractions(text.substr(4));
  return {};
}

}  // namespace parvex
