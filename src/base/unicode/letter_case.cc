/*
 * Changes the case of UTF-8 text. Both directions go through `fold`, which flips ASCII letters
 * itself and leaves texts with other bytes to ICU's full mapping in `mapped`.
 */
#include "base/unicode/letter_case.h"

#include <unicode/ucasemap.h>

#include <memory>

#include "base/fatal.h"

namespace base {

namespace {

struct CloseCaseMap {
  void operator()(UCaseMap* map) const { ucasemap_close(map); }
};

using Mapping = int32_t (*)(const UCaseMap*, char*, int32_t, const char*, int32_t, UErrorCode*);

std::string mapped(std::string_view text, Mapping mapping) {
  UErrorCode error = U_ZERO_ERROR;
  // No language: the same letters everywhere.
  thread_local std::unique_ptr<UCaseMap, CloseCaseMap> map(ucasemap_open("", 0, &error));
  // A first guess: the result is often as long as the text. "ŉ" grows from 2 bytes to 3, so the
  // first call overflows but returns the length needed, and the second fits.
  std::string out(text.size(), '\0');
  for (;;) {
    int32_t length = mapping(map.get(), out.data(), static_cast<int32_t>(out.size()), text.data(),
                             static_cast<int32_t>(text.size()), &error);
    bool was_short = error == U_BUFFER_OVERFLOW_ERROR;
    if (!was_short && U_FAILURE(error)) fatal("the tables for upper and lower case are missing");
    out.resize(static_cast<size_t>(length));
    if (!was_short) return out;
    // ICU does nothing when it is handed a failure.
    error = U_ZERO_ERROR;
  }
}

/// Most texts are ASCII, and then the tables aren't asked. `first` is the first letter of the other
/// case.
std::string fold(std::string_view text, char first, Mapping mapping) {
  // The top bit is set in the sum if any byte isn't ASCII.
  unsigned char bits = 0;
  for (char c : text) bits |= static_cast<unsigned char>(c);
  if (bits >= 0x80) return mapped(text, mapping);
  constexpr char other_case = 0x20;
  std::string folded(text);
  // Below 'a' the difference wraps: "`" gives 255 and stays, "b" gives 1 and becomes "B".
  for (char& c : folded) c ^= static_cast<unsigned char>(c - first) < 26 ? other_case : 0;
  return folded;
}

}  // namespace

std::string to_upper(std::string_view text) {
  return fold(text, 'a', ucasemap_utf8ToUpper);
}

std::string to_lower(std::string_view text) {
  return fold(text, 'A', ucasemap_utf8ToLower);
}

}  // namespace base
