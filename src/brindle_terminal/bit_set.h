// Enumerations whose values are bits that combine: `any(cell.flags & Flags::Bold)`.
#pragma once
#include <type_traits>
#include <utility>

namespace brindle_terminal {

/// Specialised to true for each such enumeration.
template <class E>
inline constexpr bool is_bit_set = false;

template <class E>
concept BitSet = std::is_enum_v<E> && is_bit_set<E>;

template <BitSet E>
constexpr E operator|(E a, E b) {
  return static_cast<E>(std::to_underlying(a) | std::to_underlying(b));
}
template <BitSet E>
constexpr E operator&(E a, E b) {
  return static_cast<E>(std::to_underlying(a) & std::to_underlying(b));
}
template <BitSet E>
constexpr E operator~(E a) {
  return static_cast<E>(~std::to_underlying(a));
}
template <BitSet E>
constexpr E& operator|=(E& a, E b) {
  return a = a | b;
}
template <BitSet E>
constexpr E& operator&=(E& a, E b) {
  return a = a & b;
}

template <BitSet E>
constexpr bool any(E bits) {
  return std::to_underlying(bits) != 0;
}

}  // namespace brindle_terminal
