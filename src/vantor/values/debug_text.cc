/*
 * Turns floats and texts into values for the fields of debug records.
 */
#include "vantor/values/debug_text.h"

#include <fmt/format.h>

namespace vantor {

std::string debug_text(float value) {
  std::string text = fmt::format("{}", value);
  // Only a sign and digits means a whole number: "1" becomes "1.0", while "1e+20" and "nan" stay.
  bool whole = text.find_first_not_of("-0123456789") == text.npos;
  return whole ? text + ".0" : text;
}

std::string debug_text(std::string_view text) {
  return fmt::format("\"{}\"", text);
}

}  // namespace vantor
