#include "corvel/wsl/output.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/backend/worker_event.h"

namespace corvel {
namespace {

using ::testing::ElementsAre;

std::string utf16(std::string_view ascii) {
  std::string bytes;
  for (char c : ascii) (bytes += c) += '\0';
  return bytes;
}

TEST(WslOutput, IsReadInWhateverItWasWritten) {
  EXPECT_EQ(wsl_output_text("\xFF\xFE" + utf16("Debian")), "Debian");
  EXPECT_EQ(wsl_output_text(utf16("Debian")), "Debian");
  EXPECT_EQ(wsl_output_text("Debian"), "Debian");
  EXPECT_EQ(wsl_output_text("a\xFF"), "a\uFFFD");
  EXPECT_EQ(wsl_output_text(""), "");
}

TEST(WslOutput, ListsNamesAndNoSentences) {
  EXPECT_THAT(parse_wsl_list_output("\uFEFFUbuntu\r\nDebian\r\n\r\n"),
              ElementsAre("Ubuntu", "Debian"));
  EXPECT_THAT(
      parse_wsl_list_output("There are no running distributions.\nUse 'wsl.exe' C:\\x\nFedora 40"),
      ElementsAre("Fedora 40"));
}

TEST(WslOutput, ADiagnosisIsOneShortLine) {
  EXPECT_EQ(first_diagnostic_line(" \r\n  no\x1B[1m way \nmore"), "no[1m way");
  EXPECT_EQ(first_diagnostic_line(std::string(120, 'x')), std::string(120, 'x'));
  EXPECT_EQ(first_diagnostic_line(std::string(121, 'x')), std::string(120, 'x') + "…");
  EXPECT_EQ(first_diagnostic_line("\x01\x02"), brain_not_running);
  EXPECT_EQ(first_diagnostic_line(""), brain_not_running);
  EXPECT_EQ(first_output_line(utf16("\r\nbad\r\n")), "bad");
  EXPECT_EQ(first_output_line("\n \n"), std::nullopt);
}

}  // namespace
}  // namespace corvel
