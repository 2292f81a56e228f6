/*
 * Finds the borders between characters with ICU's break iterator. Each call lays the iterator over
 * its text through a UText, so offsets are bytes of the UTF-8 and nothing is converted to UTF-16.
 */
#include "base/unicode/graphemes.h"

#include <unicode/ubrk.h>

#include <memory>

#include "base/fatal.h"

namespace base {

namespace {

struct CloseText {
  void operator()(UBreakIterator* iterator) const { ubrk_close(iterator); }
  void operator()(UText* text) const { utext_close(text); }
};

/// The rules, set upon `text` for as long as this lives.
struct Characters {
  explicit Characters(std::string_view text) {
    UErrorCode error = U_ZERO_ERROR;
    // Opening the rules is slow and an iterator can't serve two threads at once, so each thread
    // keeps one. Two Characters alive in one thread would share it, and the later text would win.
    thread_local std::unique_ptr<UBreakIterator, CloseText> rules(
        ubrk_open(UBRK_CHARACTER, "", nullptr, 0, &error));
    view.reset(utext_openUTF8(nullptr, text.data(), static_cast<int64_t>(text.size()), &error));
    ubrk_setUText(rules.get(), view.get(), &error);
    // ICU calls do nothing once `error` is a failure, so one check covers the calls above.
    if (U_FAILURE(error)) fatal("the rules for characters are missing");
    iterator = rules.get();
  }
  std::unique_ptr<UText, CloseText> view;
  UBreakIterator* iterator;
};

}  // namespace

size_t next_grapheme(std::string_view text, size_t offset) {
  Characters characters(text);
  int32_t found = ubrk_following(characters.iterator, static_cast<int32_t>(offset));
  return found == UBRK_DONE ? text.size() : static_cast<size_t>(found);
}

size_t previous_grapheme(std::string_view text, size_t offset) {
  Characters characters(text);
  int32_t found = ubrk_preceding(characters.iterator, static_cast<int32_t>(offset));
  return found == UBRK_DONE ? 0 : static_cast<size_t>(found);
}

std::vector<size_t> grapheme_edges(std::string_view text) {
  Characters characters(text);
  std::vector<size_t> edges;
  // An empty text has the single edge 0.
  for (int32_t edge = ubrk_first(characters.iterator); edge != UBRK_DONE;
       edge = ubrk_next(characters.iterator))
    edges.push_back(static_cast<size_t>(edge));
  return edges;
}

}  // namespace base
