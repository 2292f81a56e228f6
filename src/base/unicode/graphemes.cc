#include "base/unicode/graphemes.h"

#include <unicode/ubrk.h>

#include <memory>

#include "base/fatal.h"

namespace base {

namespace {

struct Close {
  void operator()(UBreakIterator* iterator) const { ubrk_close(iterator); }
  void operator()(UText* text) const { utext_close(text); }
};

/// The step from `offset`, or `edge` where there is none.
size_t step_from(std::string_view text, size_t offset, int32_t (*step)(UBreakIterator*, int32_t),
                 size_t edge) {
  UErrorCode error = U_ZERO_ERROR;
  thread_local std::unique_ptr<UBreakIterator, Close> iterator(
      ubrk_open(UBRK_CHARACTER, "", nullptr, 0, &error));
  std::unique_ptr<UText, Close> view(
      utext_openUTF8(nullptr, text.data(), static_cast<int64_t>(text.size()), &error));
  ubrk_setUText(iterator.get(), view.get(), &error);
  if (U_FAILURE(error)) fatal("the rules for characters are missing");
  int32_t found = step(iterator.get(), static_cast<int32_t>(offset));
  return found == UBRK_DONE ? edge : static_cast<size_t>(found);
}

}  // namespace

size_t next_grapheme(std::string_view text, size_t offset) {
  return step_from(text, offset, ubrk_following, text.size());
}

size_t previous_grapheme(std::string_view text, size_t offset) {
  return step_from(text, offset, ubrk_preceding, 0);
}

}  // namespace base
