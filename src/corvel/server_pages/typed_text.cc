/*
 * Checks what the user typed and gives back either a usable value or an error to show.
 * parse_lifetime_seconds builds on validate_text, so an empty field gets the error of that one and
 * not the one about numbers.
 */
#include "corvel/server_pages/typed_text.h"

#include <limits>

#include "base/decimal.h"
#include "base/trim.h"
#include "corvel/server_pages/display_text.h"

namespace corvel {

using base::ErrorKind;
using base::Result;

Result<std::string> validate_text(std::string_view text) {
  std::string_view trimmed = base::trim(text);
  // Any character that the display would replace makes the two differ: "a\nb" would be shown as "a
  // b" and is refused.
  if (trimmed.empty() || sanitize_display_text(trimmed) != trimmed) {
    return base::fail(ErrorKind::InvalidData,
                      "Введите непустое значение без управляющих символов.");
  }
  return std::string(trimmed);
}

Result<uint64_t> parse_lifetime_seconds(std::string_view text, uint64_t now) {
  auto seconds = base::decimal<uint64_t>(TRY(validate_text(text)));
  // Keeps now + seconds below the largest 64-bit value, so a caller can add them without overflow.
  // With now = 5 the largest lifetime accepted is the maximum less 6.
  if (!seconds || *seconds == 0 || *seconds >= std::numeric_limits<uint64_t>::max() - now)
    return base::fail(ErrorKind::InvalidData, "Введите положительный срок в секундах.");
  return *seconds;
}

}  // namespace corvel
