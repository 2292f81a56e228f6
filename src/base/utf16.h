// UTF-16, for formats and interfaces that count or keep text in its units.
#pragma once
#include <string>
#include <string_view>

namespace base {

/// Calls `each` with the one or two units of a character.
template <class F>
void utf16_units(char32_t code, F each) {
  if (code > 0xFFFF) {
    each(static_cast<char16_t>(0xD800 + ((code - 0x10000) >> 10)));
    each(static_cast<char16_t>(0xDC00 + (code & 0x3FF)));
  } else {
    each(static_cast<char16_t>(code));
  }
}

/// The units of a text whose bytes have the lower half first. A last odd byte is left out.
std::u16string utf16_from_bytes(std::string_view bytes);

std::u16string to_utf16(std::string_view text);
/// A surrogate without its other half becomes U+FFFD.
std::string from_utf16(std::u16string_view text);

}  // namespace base
