/*
 * The parts of the parser that need no consumer: they gather a sequence's intermediates and
 * numbers, and mark it as ignored when intermediates don't fit.
 */
#include "parvex/escape_parser.h"

#include <algorithm>

namespace parvex {

void EscapeParser::collect(char byte) {
  if (sequence_.collected_size == sequence_.collected.size()) {
    sequence_.ignoring = true;
  } else {
    sequence_.collected[sequence_.collected_size++] = byte;
  }
}

/// Takes digits, ';' and ':'.
const char* EscapeParser::read_numbers(const char* at, const char* end) {
  constexpr uint32_t largest = 0xFFFF;
  for (; at != end; ++at) {
    if (*at >= '0' && *at <= '9') {
      // Capped after each digit, so the sum never exceeds 655359 and can't overflow, however many
      // digits come.
      number_ = std::min(number_ * 10 + (*at - '0'), largest);
    } else if (*at == ';' || *at == ':') {
      end_number(*at == ':');
    } else {
      break;
    }
  }
  return at;
}

}  // namespace parvex
