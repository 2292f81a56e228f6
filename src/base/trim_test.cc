/*
 * Compares trim and is_blank with pairs of a text and what should be left of it.
 */
#include "base/trim.h"

#include <gtest/gtest.h>

namespace base {

TEST(Trim, TakesUnicodeWhiteSpaceFromBothEnds) {
  // U+200B isn't white space, and broken bytes stop the trimming.
  const std::pair<const char*, const char*> cases[] = {
      {" \t a b \r\n", "a b"}, {"\u00A0\u3000端\u2028\u0085", "端"},
      {" \u2003 ", ""},        {"", ""},
      {"\u200Bx", "\u200Bx"},  {"x\x80 ", "x\x80"},
      {" \xA0", "\xA0"},
  };
  for (auto [text, trimmed] : cases) {
    EXPECT_EQ(trim(text), trimmed) << text;
    EXPECT_EQ(is_blank(text), *trimmed == 0) << text;
  }
}

}  // namespace base
