// How many cells a character takes.
#pragma once
#include <array>
#include <atomic>
#include <cstdint>

namespace brindle_terminal {
namespace detail {

/// By character: 1, 2, -1 for those without a width, -2 for control characters, 0 for those
/// that nobody asked for yet. Only the parts in use take memory.
extern std::array<int8_t, 0x110000> widths;
inline std::atomic_ref<int8_t> width_of(char32_t character) {
  return std::atomic_ref(widths[character]);
}
/// Works out the width of a character and its neighbours.
int find_width(char32_t character);

}  // namespace detail

/// 1 or 2 if the width is known already, else 0 or less.
inline int known_width(char32_t character) {
  return detail::width_of(character).load(std::memory_order_relaxed);
}

/// 0, 1 or 2 for a Unicode character; -1 for a control character, which has no place on the
/// screen at all.
inline int char_width(char32_t character) {
  int width = known_width(character);
  if (width == 0) [[unlikely]]
    width = detail::find_width(character);
  return width > 0 ? width : width + 1;
}

}  // namespace brindle_terminal
