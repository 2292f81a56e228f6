/*
 * Decodes and writes UTF-8 one code point at a time, and builds checking and repair on that.
 * lead_of says which first and second bytes are allowed, decode_char applies it, and the loops
 * step on by the length it returns. That length is at least 1 for a text that isn't empty, even
 * where the bytes are wrong, so the loops end.
 */
#include "base/utf8.h"

namespace base {
namespace {

/// What the first byte says about the rest: how many bytes the character has,
/// and between which values its second byte must lie. This excludes overlong
/// forms, surrogates and numbers above U+10FFFF.
struct Lead {
  size_t length;
  unsigned char low;
  unsigned char high;
};

Lead lead_of(unsigned char byte) {
  if (byte < 0x80) return {1, 0, 0};
  // 80 to BF only continue a character, and C0 and C1 could only begin overlong forms.
  if (byte < 0xC2) return {0, 0, 0};
  if (byte < 0xE0) return {2, 0x80, 0xBF};
  // E0 and ED have narrower ranges, so they must be tested before the general case below F0.
  if (byte == 0xE0) return {3, 0xA0, 0xBF};
  if (byte == 0xED) return {3, 0x80, 0x9F};
  if (byte < 0xF0) return {3, 0x80, 0xBF};
  if (byte == 0xF0) return {4, 0x90, 0xBF};
  if (byte < 0xF4) return {4, 0x80, 0xBF};
  if (byte == 0xF4) return {4, 0x80, 0x8F};
  return {0, 0, 0};
}

}  // namespace

DecodedChar decode_char(std::string_view text) {
  if (text.empty()) return {};
  auto byte = [&](size_t at) { return static_cast<unsigned char>(text[at]); };
  Lead lead = lead_of(byte(0));
  if (lead.length == 1) return {byte(0), 1, true};
  if (lead.length == 0) return {replacement_character, 1, false};
  // Keeps the payload of the first byte: 5, 4 or 3 bits for a length of 2, 3 or 4.
  char32_t code = byte(0) & (0x7F >> lead.length);
  for (size_t at = 1; at < lead.length; ++at) {
    unsigned char low = at == 1 ? lead.low : 0x80;
    unsigned char high = at == 1 ? lead.high : 0xBF;
    // The test for the end comes first, as byte(at) must not read past it. The offending byte
    // isn't taken: E2 82 41 gives length 2, and 41 is read afresh.
    if (at == text.size() || byte(at) < low || byte(at) > high)
      return {replacement_character, at, false};
    code = code << 6 | (byte(at) & 0x3F);
  }
  return {code, lead.length, true};
}

void append_char(std::string& text, char32_t code) {
  if ((code >= 0xD800 && code < 0xE000) || code > 0x10FFFF) code = replacement_character;
  auto tail = [&](int shift) { text += static_cast<char>(0x80 | ((code >> shift) & 0x3F)); };
  if (code < 0x80) {
    text += static_cast<char>(code);
  } else if (code < 0x800) {
    text += static_cast<char>(0xC0 | code >> 6);
    tail(0);
  } else if (code < 0x10000) {
    text += static_cast<char>(0xE0 | code >> 12);
    tail(6);
    tail(0);
  } else {
    text += static_cast<char>(0xF0 | code >> 18);
    tail(12);
    tail(6);
    tail(0);
  }
}

bool is_valid_utf8(std::string_view text) {
  for (size_t at = 0; at < text.size();) {
    if (static_cast<unsigned char>(text[at]) < 0x80) {
      ++at;
      continue;
    }
    DecodedChar next = decode_char(text.substr(at));
    if (!next.valid) return false;
    at += next.length;
  }
  return true;
}

std::string repair_utf8(std::string_view bytes) {
  std::string repaired;
  repaired.reserve(bytes.size());
  size_t at = 0;
  while (at < bytes.size()) {
    DecodedChar next = decode_char(bytes.substr(at));
    at += next.length;
    if (next.valid) continue;
    // `at` has run over valid characters since the last repair; they are copied in one piece,
    // without the invalid one just passed.
    repaired += bytes.substr(0, at - next.length);
    append_char(repaired, replacement_character);
    bytes.remove_prefix(at);
    at = 0;
  }
  return repaired += bytes;
}

std::string_view cut_utf8(std::string_view text, size_t limit) {
  // Beyond this line text[limit] exists. If it continues a character, the cut moves back to where
  // that begins: "aж" with limit 2 becomes "a".
  if (text.size() <= limit) return text;
  while (limit > 0 && (static_cast<unsigned char>(text[limit]) & 0xC0) == 0x80) --limit;
  return text.substr(0, limit);
}

}  // namespace base
