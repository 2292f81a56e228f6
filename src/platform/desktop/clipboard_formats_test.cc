/*
 * Checks that a registered format gives back its name in full when the buffer has room, here 32
 * characters in 65 bytes.
 */
#include "platform/desktop/clipboard_formats.h"

#include <gtest/gtest.h>

#include "platform/desktop/clipboard.h"

namespace platform {
namespace {

TEST(ClipboardFormats, TellTheirWholeName) {
  const UINT format = RegisterClipboardFormatW("application/x-color-of-a-drawing");
  char name[65] = "";
  GetClipboardFormatNameW(format, name, sizeof name);
  EXPECT_STREQ(name, "application/x-color-of-a-drawing");
}

}  // namespace
}  // namespace platform
