/*
 * Cuts white space off UTF-8 text one code point at a time, first in front, then at the back. The
 * result is a view into the caller's bytes.
 */
#include "base/trim.h"

#include "base/utf8.h"

namespace base {

bool is_white_space(char32_t code) {
  if (code < 0x80) return code == ' ' || (code >= '\t' && code <= '\r');
  return code == 0x85 || code == 0xA0 || code == 0x1680 || (code >= 0x2000 && code <= 0x200A) ||
         code == 0x2028 || code == 0x2029 || code == 0x202F || code == 0x205F || code == 0x3000;
}

std::string_view trim(std::string_view text) {
  while (!text.empty()) {
    DecodedChar first = decode_char(text);
    if (!first.valid || !is_white_space(first.code)) break;
    text.remove_prefix(first.length);
  }
  while (!text.empty()) {
    // Steps back over continuation bytes to where the last character starts.
    size_t start = text.size() - 1;
    while (start > 0 && (static_cast<unsigned char>(text[start]) & 0xC0) == 0x80) --start;
    DecodedChar last = decode_char(text.substr(start));
    // In "x\x80" the step back ends at "x", whose length 1 doesn't reach the end at 2, so the
    // stray byte stays.
    if (!last.valid || start + last.length != text.size() || !is_white_space(last.code)) break;
    text = text.substr(0, start);
  }
  return text;
}

}  // namespace base
