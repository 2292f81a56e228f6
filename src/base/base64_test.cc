/*
 * Checks Base64 in both directions with each length of the last group, and that decoding refuses
 * other spellings.
 */
#include "base/base64.h"

#include <gtest/gtest.h>

namespace base {

TEST(Base64, GoesBothWays) {
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {"f", "Zg=="},
      {"fo", "Zm8="},
      {"foo", "Zm9v"},
      {"foob", "Zm9vYg=="},
      {"\xFF\xFE\xFD", "//79"},
      {std::string("\0", 1), "AA=="},
  };
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(encode_base64(bytes), text);
    EXPECT_EQ(decode_base64(text), bytes) << text;
    // Without '=' find() gives npos, and substr() then keeps the whole text.
    std::string bare = text.substr(0, text.find('='));
    EXPECT_EQ(decode_base64(bare, Base64Padding::Optional), bytes) << bare;
    EXPECT_EQ(decode_base64(text, Base64Padding::Optional), bytes) << text;
  }
}

TEST(Base64, RefusesWhatNoEncoderWrites) {
  for (const char* text :
       {"Zg", "Zg=", "Zh==", "Zm9=", "Z===", "====", "Zg==Zg==", "Zm 9v", "Zm9v\n", "Zm9-"}) {
    EXPECT_EQ(decode_base64(text), std::nullopt) << text;
  }
  // Padding may be absent here but not incomplete: "Zg=" is refused, and so are the stray bits of
  // "Zh".
  for (const char* text : {"Z", "Zg=", "Zh", "Zm9vY", "="}) {
    EXPECT_EQ(decode_base64(text, Base64Padding::Optional), std::nullopt) << text;
  }
}

}  // namespace base
