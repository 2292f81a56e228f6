/*
 * Runs clean_phrase over a table of phrases and then at its length limit.
 */
#include "corvel/dictation/voice_paste.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

TEST(VoicePaste, APhraseHoldsNothingThatATerminalTakesForACommand) {
  constexpr std::string_view control = "! Voice text contains an unsafe control character.";
  constexpr std::string_view separator = "! Voice text contains an unsafe line separator.";
  constexpr std::string_view nothing = "! No speech to paste.";
  // A refusal is written as "! " and its message, so one comparison covers both outcomes. Where a
  // phrase has two forbidden characters, the first decides the message.
  const std::pair<std::string, std::string_view> cases[] = {
      {" git status \r\n\n", " git status "},
      {"a\rb\r\r\nc\nd", "a\nb\n\nc\nd"},
      {"привет", "привет"},
      {"a\tb", control},
      {"a\x1b[201~b", control},
      {"a\u0085b", control},
      {"a\x7f\u2028", control},
      {"a\u2028\x1b", separator},
      {"\r\n\r\n", nothing},
      {" \u00a0 ", nothing},
      {"", nothing},
  };
  for (const auto& [phrase, expected] : cases) {
    auto text = clean_phrase(phrase);
    EXPECT_EQ(text ? std::string(text->text()) : "! " + std::string(text.error()), expected)
        << phrase;
  }
  // The last "\n" is dropped before the length is measured, so 1,048,576 bytes still pass, and one
  // letter more fails.
  EXPECT_TRUE(clean_phrase(std::string(1 << 20, 'a') + "\n"));
  EXPECT_EQ(clean_phrase(std::string((1 << 20) + 1, 'a')).error(),
            "Voice text is too long for a single paste.");
}

}  // namespace
}  // namespace corvel
