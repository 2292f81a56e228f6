/*
 * Finds, replaces and escapes control characters, one decoded character at a time. find_char() is
 * the shared search: it returns the text's size when nothing matches, and its callers test for
 * that. escape_control_chars() searches only to leave early, then decodes again to choose an
 * escape for each character.
 */
#include "base/control_chars.h"

#include <fmt/format.h>

#include "base/utf8.h"

namespace base {
namespace {

// The two separators lie outside is_control(), so has_control() doesn't report them and
// escape_control_chars() keeps them.
bool breaks_line(char32_t code) {
  return is_control(code) || code == 0x2028 || code == 0x2029;
}

/// Where the first such character begins, or the text's size.
size_t find_char(std::string_view text, bool (*is_wanted)(char32_t code)) {
  size_t at = 0;
  while (at < text.size()) {
    DecodedChar next = decode_char(text.substr(at));
    if (is_wanted(next.code)) break;
    at += next.length;
  }
  return at;
}

}  // namespace

bool has_control(std::string_view text) {
  return find_char(text, is_control) < text.size();
}

std::string replace_chars(std::string_view text, bool (*is_unwanted)(char32_t code),
                          std::string_view replacement) {
  std::string result;
  result.reserve(text.size());
  while (true) {
    size_t end = find_char(text, is_unwanted);
    result += text.substr(0, end);
    if (end == text.size()) return result;
    result += replacement;
    // Drops the whole unwanted character, not one byte: U+0085 takes two in UTF-8.
    text.remove_prefix(end + decode_char(text.substr(end)).length);
  }
}

std::string escape_control_chars(std::string_view text) {
  if (!has_control(text)) return std::string(text);
  std::string escaped;
  while (!text.empty()) {
    DecodedChar next = decode_char(text);
    switch (next.code) {
      case U'\0': escaped += "\\0"; break;
      case U'\t': escaped += "\\t"; break;
      case U'\n': escaped += "\\n"; break;
      case U'\r': escaped += "\\r"; break;
      default:
        if (is_control(next.code)) {
          escaped += fmt::format("\\u{{{:x}}}", static_cast<uint32_t>(next.code));
        } else {
          escaped += text.substr(0, next.length);
        }
    }
    text.remove_prefix(next.length);
  }
  return escaped;
}

std::string sanitize_control_chars(std::string_view text) {
  return replace_chars(text, breaks_line, " ");
}

std::string_view sanitize_control_chars(std::string_view text, std::string& buffer) {
  if (find_char(text, breaks_line) == text.size()) return text;
  // The view points into the buffer, so it holds only until the buffer changes or goes.
  return buffer = sanitize_control_chars(text);
}

}  // namespace base
