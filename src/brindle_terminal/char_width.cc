#include "brindle_terminal/char_width.h"

#include <unicode/uchar.h>

namespace brindle_terminal {
namespace {

int8_t look_up(UChar32 character) {
  constexpr int8_t control = -2;
  constexpr int8_t no_width = -1;
  constexpr UChar32 soft_hyphen = 0xAD;
  constexpr UChar32 khmer_beyyal = 0x17D8;  // a sign as wide as three letters
  if (character < 0x20 || (character >= 0x7F && character < 0xA0)) return control;
  if (character == soft_hyphen) return 1;
  if (character == khmer_beyyal) return 2;

  auto east_asian = u_getIntPropertyValue(character, UCHAR_EAST_ASIAN_WIDTH);
  bool is_wide = east_asian == U_EA_WIDE || east_asian == U_EA_FULLWIDTH;
  auto syllable = u_getIntPropertyValue(character, UCHAR_HANGUL_SYLLABLE_TYPE);
  bool joins_syllable = syllable == U_HST_VOWEL_JAMO || syllable == U_HST_TRAILING_JAMO;
  bool is_invisible =
      u_hasBinaryProperty(character, UCHAR_DEFAULT_IGNORABLE_CODE_POINT) && !is_wide;
  // Other marks belong to the character before them too, but have a place of their own: the
  // vowel signs of Bengali and Tamil, the voice marks of narrow katakana. Shells count on it.
  auto type = u_charType(character);
  bool is_on_top = type == U_NON_SPACING_MARK || type == U_ENCLOSING_MARK;
  if (joins_syllable || is_invisible || is_on_top) return no_width;
  return is_wide ? 2 : 1;
}

}  // namespace

namespace detail {

constinit std::array<int8_t, 0x110000> widths{};

int find_width(char32_t character) {
  // Another thread that does the same finds the same.
  constexpr char32_t block = 128;
  char32_t first = character / block * block;
  for (char32_t c = first; c < first + block; ++c)
    width_of(c).store(look_up(static_cast<UChar32>(c)), std::memory_order_relaxed);
  return known_width(character);
}

}  // namespace detail
}  // namespace brindle_terminal
