/*
 * Tests a key byte by byte; spaces, control characters and non-ASCII bytes fail.
 */
#include "corvel/speech/speech_service.h"

#include <algorithm>

namespace corvel {

bool is_speech_key(std::string_view key) {
  return !key.empty() && std::ranges::all_of(key, [](char c) { return c >= 0x21 && c <= 0x7E; });
}

}  // namespace corvel
