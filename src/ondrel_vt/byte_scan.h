// Finds the places where output is more than text and plain control sequences,
// 64 bytes at a time.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>

#include "parvex/text_run.h"

namespace ondrel_vt {

inline constexpr char esc = '\x1B';

/// The first ESC of [at, end), or `end`.
inline const char* find_escape(const char* at, const char* end) {
  auto* found = static_cast<const char*>(std::memchr(at, esc, end - at));
  return found ? found : end;
}

/// The last ESC of [at, end), or null.
inline const char* find_last_escape(const char* at, const char* end) {
  return static_cast<const char*>(memrchr(at, esc, end - at));
}

/// Does an ESC begin anything else than a control sequence (CSI) of the usual kind? Those
/// with a '?' count as something else too, since a few of them matter. Two more bytes must follow.
inline bool is_notable(const char* escape) {
  return escape[1] != '[' || escape[2] == '?' || !parvex::is_printable_ascii(escape[2]);
}

/// The first notable ESC of [at, end), or `end`, which must be an ESC itself.
inline const char* find_notable_escape(const char* at, const char* end) {
#if defined(__SSE2__)
  constexpr int looked_at = 64;
  constexpr int judged = looked_at - 2;  // the last two bytes lack what follows them
  for (; end - at >= looked_at; at += judged) {
    uint64_t escapes = 0, brackets = 0, others = 0;
    for (int part = 0; part < looked_at; part += 16) {
      auto bits = [part](__m128i equal) {
        return uint64_t{static_cast<unsigned>(_mm_movemask_epi8(equal))} << part;
      };
      __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at + part));
      escapes |= bits(_mm_cmpeq_epi8(bytes, _mm_set1_epi8(esc)));
      brackets |= bits(_mm_cmpeq_epi8(bytes, _mm_set1_epi8('[')));
      // '?' and DEL differ in one bit; bytes from 0x80 on are negative here.
      __m128i marks = _mm_cmpeq_epi8(_mm_or_si128(bytes, _mm_set1_epi8(0x40)), _mm_set1_epi8(0x7F));
      others |= bits(_mm_or_si128(marks, _mm_cmplt_epi8(bytes, _mm_set1_epi8(0x20))));
    }
    uint64_t notable = escapes & (~(brackets >> 1) | others >> 2) & (~0ull >> 2);
    if (notable != 0) return at + std::countr_zero(notable);
  }
#endif
  while (at < end && (*at != esc || (at + 1 < end && !is_notable(at)))) ++at;
  return at;
}

}  // namespace ondrel_vt
