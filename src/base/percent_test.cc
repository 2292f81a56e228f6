/*
 * Runs one text through all the encoding sets, then tries the decoder on complete and broken
 * escapes.
 */
#include "base/percent.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(Percent, EachPartOfAUrlHasItsOwnCharacters) {
  // The "%41" in the input shows which sets leave a "%" alone, and the last character takes two
  // bytes, hence two escapes.
  std::string text = "a ~%41'#?`^{}/:@[]|$&+,\x7F\u00e9";
  struct Case {
    PercentSet set;
    const char* encoded;
  };
  const Case cases[] = {
      {PercentSet::Control, "a ~%41'#?`^{}/:@[]|$&+,%7F%C3%A9"},
      {PercentSet::Fragment, "a%20~%41'#?%60^{}/:@[]|$&+,%7F%C3%A9"},
      {PercentSet::Query, "a%20~%41'%23?`^{}/:@[]|$&+,%7F%C3%A9"},
      {PercentSet::SpecialQuery, "a%20~%41%27%23?`^{}/:@[]|$&+,%7F%C3%A9"},
      {PercentSet::Path, "a%20~%41'%23%3F%60%5E%7B%7D/:@[]|$&+,%7F%C3%A9"},
      {PercentSet::UserInfo, "a%20~%41'%23%3F%60%5E%7B%7D%2F%3A%40%5B%5D%7C$&+,%7F%C3%A9"},
      {PercentSet::Component,
       "a%20~%2541'%23%3F%60%5E%7B%7D%2F%3A%40%5B%5D%7C%24%26%2B%2C%7F%C3%A9"},
  };
  for (const Case& test : cases) EXPECT_EQ(percent_encode(text, test.set), test.encoded);
  // Only Component brings this text back: under the other sets "%41" stays and would decode to
  // "A".
  EXPECT_EQ(percent_decode(percent_encode(text, PercentSet::Component)), text);
}

TEST(Percent, OnlyTwoDigitsAreDecoded) {
  EXPECT_EQ(percent_decode("%41%4a%4A%ff"), "AJJ\xFF");
  EXPECT_EQ(percent_decode("%%41%4%g1%1g%"), "%A%4%g1%1g%");
  // Built with a length, since a plain literal would end at the zero byte.
  EXPECT_EQ(percent_decode("%00"), std::string(1, '\0'));
}

}  // namespace
}  // namespace base
