// The numbers of control sequences without a branch for each digit: how many digits a number
// has can't be predicted, and colours are full of them.
#pragma once
#include <cstdint>

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace parvex {

/// How many bytes `find_others` reads, and `read_number` at most behind its start.
inline constexpr int digit_window = 32;
inline constexpr int digit_block = 4;

/// A bit for each of the 32 bytes from `at` on that is no digit.
inline uint32_t find_others(const char* at) {
#if defined(__SSE2__)
  auto digits = [](const char* from) {
    __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
    __m128i values = _mm_xor_si128(bytes, _mm_set1_epi8('0'));
    __m128i above_9 = _mm_subs_epu8(values, _mm_set1_epi8(9));
    return static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(above_9, _mm_setzero_si128())));
  };
  return ~(digits(at) | digits(at + 16) << 16);
#else
  uint32_t others = 0;
  for (int i = 0; i < digit_window; ++i) others |= uint32_t{at[i] < '0' || at[i] > '9'} << i;
  return others;
#endif
}

/// The number of `digits` digits at `at`, at most four. Always reads four bytes.
inline uint16_t read_number(const char* at, int digits) {
  uint32_t bytes = 0;
  for (int i = 0; i < digit_block; ++i)
    bytes |= static_cast<uint32_t>(static_cast<uint8_t>(at[i])) << 8 * i;
  // The digits move to the end, with zeros before them. Then they are joined to pairs, and the
  // pairs to a number.
  auto last = static_cast<uint32_t>(uint64_t{bytes & 0x0F0F0F0F} << (32 - 8 * digits));
  uint32_t pairs = (last * 10 + (last >> 8)) & 0x00FF00FF;
  return static_cast<uint16_t>(pairs * 100 + (pairs >> 16));
}

}  // namespace parvex
