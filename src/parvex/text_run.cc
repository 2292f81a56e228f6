#include "parvex/text_run.h"

#include <array>
#include <bit>
#include <cstring>

#include "base/utf8.h"

namespace parvex {
namespace {

/// How characters with the same kind of first byte look in UTF-8. The four bytes at a
/// character's start are taken as one number, the first byte highest.
struct alignas(32) Form {
  uint32_t length;
  uint32_t shift;  // of the character's bits, when they are taken for those of four bytes
  uint32_t lead;   // the bits that the first byte gives the character
  uint32_t mask;   // the bits that say how the bytes belong together,
  uint32_t value;  // and what they must be
  uint32_t first;  // Smaller numbers are control characters or have a shorter form.
  uint32_t count;
};

constexpr Form form_of(int first_byte) {
  if (first_byte < 0x80) return {1, 18, 0x7F000000, 0, 0, 0x20, 0x7F - 0x20};
  if (first_byte < 0xC0) return {};  // continues a character
  if (first_byte < 0xE0) return {2, 12, 0x1F000000, 0x00C00000, 0x00800000, 0xA0, 0x800 - 0xA0};
  // Surrogates would follow these.
  if (first_byte == 0xED) return {3, 6, 0x0F000000, 0x00E0C000, 0x00808000, 0xD000, 0x800};
  if (first_byte < 0xF0) return {3, 6, 0x0F000000, 0x00C0C000, 0x00808000, 0x800, 0x10000 - 0x800};
  if (first_byte < 0xF8) return {4, 0, 0x07000000, 0x00C0C0C0, 0x00808080, 0x10000, 0x100000};
  return {};
}

constexpr auto forms = [] {
  std::array<Form, 256> table{};
  for (int byte = 0; byte < 256; ++byte) table[byte] = form_of(byte);
  return table;
}();

uint32_t load(const char* at) {
  uint32_t bytes;
  std::memcpy(&bytes, at, sizeof bytes);
  return std::endian::native == std::endian::little ? std::byteswap(bytes) : bytes;
}

constexpr int window_size = 32;

/// A bit for each of the 32 bytes from `at` on.
struct Window {
  uint32_t starts = 0;  // those that continue no character
  uint32_t others = 0;  // those that aren't ASCII
};

Window look_at(const char* at) {
  Window window;
#if defined(__SSE2__)
  for (int i = 0; i < window_size; i += 16) {
    __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at + i));
    // The bytes 80 to BF are the smallest signed ones.
    __m128i is_start = _mm_cmpgt_epi8(bytes, _mm_set1_epi8(static_cast<char>(0xBF)));
    window.starts |= static_cast<uint32_t>(_mm_movemask_epi8(is_start)) << i;
    window.others |= static_cast<uint32_t>(_mm_movemask_epi8(bytes)) << i;
  }
#else
  for (int i = 0; i < window_size; ++i) {
    window.starts |= uint32_t{(at[i] & 0xC0) != 0x80} << i;
    window.others |= uint32_t{(at[i] & 0x80) != 0} << i;
  }
#endif
  return window;
}

}  // namespace

// Which length comes next can't be predicted in mixed text. So there is no branch for it, and
// where characters begin is found beforehand: they needn't wait for each other.
DecodedText decode_text(const char* at, const char* end, char32_t* out, char32_t* out_end) {
  while (end - at >= window_size + 4 && out_end - out >= window_size) {
    Window window = look_at(at);
    constexpr uint32_t first_half = 0xFFFF;
    if ((window.others & first_half) == 0) break;
    const char* next = at;
    for (uint32_t starts = window.starts; starts != 0; starts &= starts - 1) {
      const char* character = at + std::countr_zero(starts);
      uint32_t bytes = load(character);
      const Form& form = forms[bytes >> 24];
      char32_t code =
          (bytes & form.lead) >> 6 | (bytes >> 4 & 0x3F000) | (bytes >> 2 & 0xFC0) | (bytes & 0x3F);
      code >>= form.shift;
      bool is_text =
          character == next && (bytes & form.mask) == form.value && code - form.first < form.count;
      if (!is_text) return {next, out};
      *out++ = code;
      next += form.length;
    }
    if (next == at) break;
    at = next;
  }
  return {at, out};
}

bool is_cut_character(std::string_view text) {
  auto lead = static_cast<uint8_t>(text[0]);
  if (lead < 0xC2 || lead > 0xF4) return false;
  size_t length = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  return text.size() < length && base::decode_char(text).length == text.size();
}

}  // namespace parvex
