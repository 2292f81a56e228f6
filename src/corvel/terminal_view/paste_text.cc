/*
 * Turns copied text into the bytes sent to a program, one decoded character at a time, so that
 * line breaks and control characters are dealt with whole.
 */
#include "corvel/terminal_view/paste_text.h"

#include "base/control_chars.h"
#include "base/utf8.h"

namespace corvel {

std::string paste_bytes(std::string_view text, bool bracketed) {
  std::string bytes;
  // Room for both marks, six bytes each.
  bytes.reserve(text.size() + 12);
  if (bracketed) bytes += "\x1b[200~";
  while (!text.empty()) {
    base::DecodedChar next = base::decode_char(text);
    text.remove_prefix(next.length);
    if (next.code == '\r' || next.code == '\n') {
      // "a\r\nb" becomes "a\nb" with brackets and "a\rb" without, not two Enters.
      if (next.code == '\r' && text.starts_with('\n')) text.remove_prefix(1);  // one line break
      bytes += bracketed ? '\n' : '\r';
    } else if (!base::is_control(next.code) || next.code == '\t') {
      base::append_char(bytes, next.code);
    }
  }
  if (bracketed) bytes += "\x1b[201~";
  return bytes;
}

}  // namespace corvel
