/*
 * Checks the conversions with characters of one to four UTF-8 bytes and with broken pairs.
 */
#include "base/utf16.h"

#include <gtest/gtest.h>

namespace base {

TEST(Utf16, KeepsCharactersAndRepairsLoneSurrogates) {
  EXPECT_EQ(to_utf16("aж端😀"), u"aж端😀");
  EXPECT_EQ(from_utf16(u"aж端😀"), "aж端😀");
  const char16_t broken[] = {0xD83D, u'a', 0xDE00, u'b', 0xD83D};
  EXPECT_EQ(from_utf16({broken, 5}), "\uFFFDa\uFFFDb\uFFFD");
  // The fifth byte, "x", has no partner and is dropped.
  EXPECT_EQ(utf16_from_bytes({"a\0\x36\x04x", 5}), u"aж");
}

}  // namespace base
