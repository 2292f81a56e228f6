/*
 * Checks char_width on sample characters of each width.
 */
#include "brindle_terminal/char_width.h"

#include <gmock/gmock.h>

#include <string_view>

namespace brindle_terminal {
namespace {

TEST(CharWidth, KnowsUnicode) {
  // The index of a string is the width expected of its characters: 0, 1 or 2.
  constexpr std::u32string_view characters[] = {
      U"\u0301\u200B\u200D\uFE0F\u1160\u20E3\u0E31\U000E0020",
      U"a~é\u00ADПא─\uFFFD\uE0A0🇩\U0010FFFF\u09BE\u0BD7\uFF9E",
      U"端가、Ａ🙂👍🏽\u17D8\u115F",
  };
  for (int width = 0; width < 3; ++width)
    for (char32_t c : characters[width])
      EXPECT_EQ(char_width(c), width) << static_cast<uint32_t>(c);
}

}  // namespace
}  // namespace brindle_terminal
