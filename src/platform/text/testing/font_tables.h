// For tests: fonts with abilities that no font has which every machine has. They are
// made from another one by putting tables of our own into it.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <map>
#include <span>
#include <vector>

namespace platform::text {

using FontTable = std::vector<uint8_t>;

/// Each number in so many bytes, the highest first.
void append(FontTable& table, int size, std::initializer_list<uint32_t> numbers);

/// The font with these tables, by their names ('glyf'), in place of its own.
std::vector<uint8_t> with_tables(std::span<const uint8_t> font,
                                 std::map<uint32_t, FontTable> tables);

}  // namespace platform::text
