/*
 * Writes bytes as percent escapes and reads them back. The sets of bytes to encode are built at
 * compile time, larger ones from smaller ones.
 */
#include "base/percent.h"

#include <array>
#include <cstdint>

#include "base/ascii.h"
#include "base/byte_set.h"

namespace base {

namespace {

constexpr std::string_view hex_digits = "0123456789ABCDEF";

/// One for each PercentSet.
constexpr std::array<ByteSet, 7> encoded_bytes = [] {
  ByteSet control("\x7F");
  control.add_range(0, 0x1F).add_range(0x80, 0xFF);
  ByteSet fragment = ByteSet(control).add(" \"<>`");
  ByteSet query = ByteSet(control).add(" \"#<>");
  // Built on the plain query set, so the apostrophe is encoded by SpecialQuery alone.
  ByteSet path = ByteSet(query).add("?^`{}");
  ByteSet user_info = ByteSet(path).add("/:;=@[\\]|");
  // The order must match PercentSet, whose number is the index.
  return std::array{control,
                    fragment,
                    query,
                    ByteSet(query).add("'"),
                    path,
                    user_info,
                    ByteSet(user_info).add("$%&+,")};
}();

}  // namespace

std::string percent_encode(std::string_view text, PercentSet set) {
  const ByteSet& encoded = encoded_bytes[static_cast<size_t>(set)];
  std::string out;
  for (;;) {
    size_t next = encoded.find_in(text);
    out += text.substr(0, next);
    if (next == text.npos) return out;
    // Unsigned, because a negative char would give a negative index below. The byte 0xE9 becomes
    // "%E9".
    auto byte = static_cast<unsigned char>(text[next]);
    out += {'%', hex_digits[byte >> 4], hex_digits[byte & 15]};
    text.remove_prefix(next + 1);
  }
}

std::string percent_decode(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  for (size_t at = 0; at < text.size(); ++at) {
    // Two more bytes must follow; in "%4" the sign is copied as it stands.
    if (text[at] == '%' && at + 2 < text.size()) {
      auto high = hex_value(text[at + 1]), low = hex_value(text[at + 2]);
      if (high && low) {
        bytes += static_cast<char>(*high << 4 | *low);
        // Skips the digits, so the result is not decoded again: "%2541" gives "%41".
        at += 2;
        continue;
      }
    }
    bytes += text[at];
  }
  return bytes;
}

}  // namespace base
