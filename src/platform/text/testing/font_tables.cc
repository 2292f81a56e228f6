/*
 * Makes fonts for tests: copies a font file with tables added or replaced, and writes big-endian
 * numbers for such tables.
 */
#include "platform/text/testing/font_tables.h"

namespace platform::text {
namespace {

uint32_t number_at(std::span<const uint8_t> bytes, size_t at, int size) {
  uint32_t number = 0;
  for (int i = 0; i < size; ++i) number = number << 8 | bytes[at + static_cast<size_t>(i)];
  return number;
}

constexpr size_t header_size = 12;
constexpr size_t entry_size = 16;

}  // namespace

void append(FontTable& table, int size, std::initializer_list<uint32_t> numbers) {
  for (uint32_t number : numbers) {
    // Highest byte first: 0x1234 in 2 bytes becomes 0x12, 0x34.
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8)
      table.push_back(static_cast<uint8_t>(number >> shift));
  }
}

std::vector<uint8_t> with_tables(std::span<const uint8_t> font,
                                 std::map<uint32_t, FontTable> tables) {
  for (size_t i = 0; i < number_at(font, 4, 2); ++i) {
    size_t entry = header_size + entry_size * i;
    auto content = font.subspan(number_at(font, entry + 8, 4), number_at(font, entry + 12, 4));
    // Doesn't touch a name that is already there, so the caller's tables win over the font's.
    tables.try_emplace(number_at(font, entry, 4), content.begin(), content.end());
  }

  std::vector<uint8_t> result(font.begin(), font.begin() + 4);
  append(result, 2, {static_cast<uint32_t>(tables.size()), 0, 0, 0});
  size_t place = header_size + entry_size * tables.size();
  // The map is sorted by name, the order that the format wants for its directory.
  for (auto& [name, content] : tables) {
    auto size = static_cast<uint32_t>(content.size());
    append(result, 4, {name, 0, static_cast<uint32_t>(place), size});
    // Padded to 4 bytes after the size was taken: 5 bytes are listed as 5, but the next table
    // begins 8 further on.
    content.resize((content.size() + 3) / 4 * 4);
    place += content.size();
  }
  for (const auto& [name, content] : tables)
    result.insert(result.end(), content.begin(), content.end());
  return result;
}

}  // namespace platform::text
