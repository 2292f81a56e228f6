// Which characters are letters and digits, in any language.
#pragma once

namespace base {

/// A letter, a digit or a sign that stands for a number.
bool is_letter_or_digit(char32_t code);

}  // namespace base
