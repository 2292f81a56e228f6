/*
 * Turns bytes into Base64 text and back, three bytes to four characters through a 24-bit number.
 * Encoding looks up two characters at a time; decoding looks up one and accepts a single spelling
 * for each value. Both treat the one or two bytes left at the end apart.
 */
#include "base/base64.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace base {
namespace {

constexpr std::string_view alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Digits take the bits 0 to 5 and this is bit 6, so one test on several digits joined by | finds
// any bad character.
constexpr uint8_t no_digit = 64;
constexpr std::array<uint8_t, 256> digit_of = [] {
  std::array<uint8_t, 256> digits;
  digits.fill(no_digit);
  for (uint8_t digit = 0; digit < 64; ++digit) {
    digits[static_cast<unsigned char>(alphabet[digit])] = digit;
  }
  return digits;
}();

/// Two characters for each twelve bits: files are sent as such text.
constexpr std::array<std::array<char, 2>, 1 << 12> pairs = [] {
  std::array<std::array<char, 2>, 1 << 12> all;
  // For "foo" the upper twelve bits are 0x666: 25 and 38, which is "Zm".
  for (size_t i = 0; i < all.size(); ++i) all[i] = {alphabet[i >> 6], alphabet[i & 63]};
  return all;
}();

uint32_t three_bytes(const char* at) {
  // Without the unsigned cast a byte from 0x80 up could be negative and fill the upper bits with
  // ones.
  auto byte = [&](int i) { return uint32_t{static_cast<unsigned char>(at[i])}; };
  return byte(0) << 16 | byte(1) << 8 | byte(2);
}

}  // namespace

std::string encode_base64(std::string_view bytes) {
  std::string text((bytes.size() + 2) / 3 * 4, '=');
  char* out = text.data();
  for (; bytes.size() >= 3; bytes.remove_prefix(3), out += 4) {
    const uint32_t bits = three_bytes(bytes.data());
    std::copy_n(pairs[bits >> 12].data(), 2, out);
    std::copy_n(pairs[bits & 0xFFF].data(), 2, out + 2);
  }
  if (!bytes.empty()) {
    const char last[] = {bytes[0], bytes.size() > 1 ? bytes[1] : '\0', '\0'};
    const uint32_t bits = three_bytes(last);
    // One byte gives two characters and two give three; the rest stays '=' from the start. "f"
    // becomes "Zg==".
    for (size_t i = 0; i <= bytes.size(); ++i) out[i] = alphabet[bits >> (18 - 6 * i) & 63];
  }
  return text;
}

std::optional<std::string> decode_base64(std::string_view text, Base64Padding padding) {
  if (padding == Base64Padding::Required || text.ends_with('=')) {
    if (text.size() % 4 != 0) return std::nullopt;
    // Two at most: a third '=' stays in the text and fails as no digit.
    for (int i = 0; i < 2 && text.ends_with('='); ++i) text.remove_suffix(1);
  }
  if (text.size() % 4 == 1) return std::nullopt;

  std::string bytes(text.size() * 3 / 4, '\0');
  char* out = bytes.data();
  auto digit = [&](size_t i) { return uint32_t{digit_of[static_cast<unsigned char>(text[i])]}; };
  for (; text.size() >= 4; text.remove_prefix(4), out += 3) {
    const uint32_t a = digit(0), b = digit(1), c = digit(2), d = digit(3);
    if ((a | b | c | d) & no_digit) return std::nullopt;
    const uint32_t bits = a << 18 | b << 12 | c << 6 | d;
    out[0] = static_cast<char>(bits >> 16);
    out[1] = static_cast<char>(bits >> 8);
    out[2] = static_cast<char>(bits);
  }
  if (text.empty()) return bytes;
  const uint32_t a = digit(0), b = digit(1), c = text.size() > 2 ? digit(2) : 0;
  const uint32_t bits = a << 18 | b << 12 | c << 6;
  // Two characters carry 12 bits for 8, three carry 18 for 16, and the surplus must be zero. "Zh"
  // makes 0x661000, whose 0x1000 is refused; "Zg" makes 0x660000.
  const uint32_t unused = text.size() > 2 ? 0xFF : 0xFFFF;
  if (((a | b | c) & no_digit) || (bits & unused)) return std::nullopt;
  out[0] = static_cast<char>(bits >> 16);
  if (text.size() > 2) out[1] = static_cast<char>(bits >> 8);
  return bytes;
}

}  // namespace base
