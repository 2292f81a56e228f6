#include "base/control_chars.h"

#include "base/utf8.h"

namespace base {

bool has_control(std::string_view text) {
  while (!text.empty()) {
    DecodedChar next = decode_char(text);
    if (is_control(next.code)) return true;
    text.remove_prefix(next.length);
  }
  return false;
}

}  // namespace base
