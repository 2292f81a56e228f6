/*
 * Writes and reads big-endian 32-bit numbers and texts with their length in front. The reader's
 * texts are views into the caller's bytes, which must outlive them.
 */
#include "corvel/ssh/wire.h"

namespace corvel {

void append_u32(std::string& bytes, uint32_t number) {
  // Highest byte first: 300 becomes 00 00 01 2C.
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
}

void append_string(std::string& bytes, std::string_view text) {
  append_u32(bytes, static_cast<uint32_t>(text.size()));
  bytes += text;
}

std::optional<std::string_view> WireReader::take(size_t count) {
  if (count > rest_.size()) return std::nullopt;
  std::string_view taken = rest_.substr(0, count);
  rest_.remove_prefix(count);
  return taken;
}

std::optional<uint32_t> WireReader::u32() {
  auto bytes = take(4);
  if (!bytes) return std::nullopt;
  uint32_t number = 0;
  // Unsigned, because a negative char would set the bits above it.
  for (unsigned char byte : *bytes) number = number << 8 | byte;
  return number;
}

std::optional<std::string_view> WireReader::string() {
  auto length = u32();
  return length ? take(*length) : std::nullopt;
}

}  // namespace corvel
