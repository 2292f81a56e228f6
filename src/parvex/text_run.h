// How far plain text reaches, and what it says: the parser's two fast loops.
#pragma once
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string_view>

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

namespace parvex {

/// Text is copied in blocks of 8 bytes: so many may be read behind its end.
inline constexpr size_t text_slack = 7;

constexpr bool is_printable_ascii(char byte) {
  return byte >= 0x20 && byte < 0x7F;
}

/// Length of the printable ASCII (0x20 to 0x7E) that [at, end) starts with.
inline size_t printable_run(const char* at, const char* end) {
  const char* const start = at;
#if defined(__SSE2__)
  const __m128i space = _mm_set1_epi8(0x20);
  const __m128i del = _mm_set1_epi8(0x7F);
  for (; end - at >= 16; at += 16) {
    __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
    // Bytes from 0x80 on are negative here, and so below the space too.
    __m128i others = _mm_or_si128(_mm_cmplt_epi8(bytes, space), _mm_cmpeq_epi8(bytes, del));
    if (unsigned mask = _mm_movemask_epi8(others)) return at - start + std::countr_zero(mask);
  }
#endif
  while (at != end && is_printable_ascii(*at)) ++at;
  return at - start;
}

struct DecodedText {
  const char* end;  // of the bytes taken
  char32_t* characters_end;
};

/// Decodes UTF-8 from `at` on into [out, out_end). Stops before everything that isn't plain
/// text: controls and bytes that are no character; before longer ASCII, which `printable_run`
/// reads faster; and some way before the end of the input.
DecodedText decode_text(const char* at, const char* end, char32_t* out, char32_t* out_end);

/// The start of a character whose other bytes have not arrived yet.
struct CutCharacter {
  std::array<char, 4> bytes{};
  uint8_t size = 0;
};

/// Whether `text`, which has no complete character at its start, could still become one.
bool is_cut_character(std::string_view text);

}  // namespace parvex
