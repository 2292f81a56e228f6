/*
 * Converts between UTF-8 and UTF-16 by way of code points, leaving it to decode_char and
 * append_char to turn what is malformed into U+FFFD.
 */
#include "base/utf16.h"

#include "base/utf8.h"

namespace base {

std::u16string utf16_from_bytes(std::string_view bytes) {
  std::u16string units(bytes.size() / 2, 0);
  for (size_t i = 0; i < units.size(); ++i) {
    auto low = static_cast<unsigned char>(bytes[2 * i]);
    auto high = static_cast<unsigned char>(bytes[2 * i + 1]);
    // Both bytes are unsigned by now; a negative char would set all the bits above it. 0x36, 0x04
    // give 0x0436.
    units[i] = static_cast<char16_t>(low | high << 8);
  }
  return units;
}

std::u16string to_utf16(std::string_view text) {
  std::u16string units;
  while (!text.empty()) {
    DecodedChar next = decode_char(text);
    text.remove_prefix(next.length);
    utf16_units(next.code, [&](char16_t unit) { units += unit; });
  }
  return units;
}

std::string from_utf16(std::u16string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t code = text[i];
    bool has_low = i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] <= 0xDFFF;
    // D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600, and `++i` steps over the low half. A
    // half by itself goes on unchanged to append_char.
    if (code >= 0xD800 && code <= 0xDBFF && has_low)
      code = 0x10000 + ((code - 0xD800) << 10) + (text[++i] - 0xDC00u);
    append_char(result, code);
  }
  return result;
}

}  // namespace base
