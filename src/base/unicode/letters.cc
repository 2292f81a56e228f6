/*
 * Tells letters and digits from other characters, asking ICU only beyond ASCII.
 */
#include "base/unicode/letters.h"

#include <unicode/uchar.h>

#include "base/ascii.h"

namespace base {

bool is_letter_or_digit(char32_t code) {
  if (code < 0x80) return is_ascii_letter_or_digit(code);
  const auto character = static_cast<UChar32>(code);
  // "½" isn't alphabetic; the number categories let it in.
  return u_isUAlphabetic(character) || (U_GET_GC_MASK(character) & U_GC_N_MASK) != 0;
}

}  // namespace base
