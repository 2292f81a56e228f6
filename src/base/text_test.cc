#include <gtest/gtest.h>

#include "base/sha256.h"
#include "base/utf8.h"

namespace base {

TEST(Utf8, RepairReplacesEachInvalidPieceOnce) {
  struct Case {
    const char* name;
    std::string bytes;
    std::string repaired;
  };
  const Case cases[] = {
      {"plain and wide characters stay", "aж端😀", "aж端😀"},
      {"a lone continuation byte", "a\x80z", "a\uFFFDz"},
      {"an overlong slash is two invalid bytes", "\xC0\xAF", "\uFFFD\uFFFD"},
      {"a character cut off by another",
       "\xE7\xAB"
       "a",
       "\uFFFDa"},
      {"a character cut off by the end", "\xF0\x9F\x98", "\uFFFD"},
      {"a surrogate half", "\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},
      {"beyond the last code point", "\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(repair_utf8(c.bytes), c.repaired) << c.name;
    EXPECT_EQ(is_valid_utf8(c.bytes), c.bytes == c.repaired) << c.name;
  }
}

TEST(Utf8, EveryCodePointSurvivesBothWays) {
  for (char32_t code = 0; code <= 0x10FFFF; ++code) {
    if (code == 0xD800) code = 0xE000;
    std::string text;
    append_char(text, code);
    DecodedChar back = decode_char(text);
    ASSERT_TRUE(back.valid && back.code == code && back.length == text.size()) << unsigned(code);
  }
}

TEST(Utf8, CutSplitsNoCharacter) {
  EXPECT_EQ(cut_utf8("端端", 5), "端");
  EXPECT_EQ(cut_utf8("端端", 6), "端端");
  EXPECT_EQ(cut_utf8("端", 2), "");
}

TEST(Sha256, IsLowerCaseHex) {
  EXPECT_EQ(sha256_hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

}  // namespace base
