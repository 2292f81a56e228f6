/*
 * Sends OSC commands through recognise_shell_mark and compares the marks they give, merged into
 * one number. Each row of the table starts with a fresh `expect_exit` and keeps it for all of its
 * commands, so rows with several commands also check what one leaves behind for the next.
 */
#include "parvex/shell_marks.h"

#include <gmock/gmock.h>

#include <vector>

namespace parvex {
namespace {

/// The marks of OSC sequences that follow each other, as the bits of their line.
int marker_of(std::initializer_list<std::string_view> commands) {
  int marker = 0;
  bool expect_exit = false;
  for (std::string_view command : commands) {
    std::vector<std::string_view> fields;
    for (size_t end; (end = command.find(';')) != command.npos; command.remove_prefix(end + 1))
      fields.push_back(command.substr(0, end));
    // What is behind the last semicolon, even if empty, or the whole command where there is none.
    fields.push_back(command);
    auto [first, second] = recognise_shell_mark(fields, expect_exit);
    // CommandEnd adds no bit, just like no mark: "133;D" and "133" both come to 0.
    marker |= static_cast<int>(first.value_or(SemanticMark{})) |
              static_cast<int>(second.value_or(SemanticMark{}));
  }
  return marker;
}

TEST(ShellMarks, KnowsTheDialects) {
  struct Case {
    std::initializer_list<std::string_view> commands;
    int marker;
  };
  // In the row with "Dir=/", PreExec gives 0x04 and the exit code 0x08, together 0x0C; the unknown
  // command between them doesn't cancel the announcement.
  const Case cases[] = {
      {{"133;A"}, 0x01},
      {{"133;A;k=s", "633;B"}, 0x03},
      {{"633;C;x"}, 0x04},
      {{"133;D"}, 0},
      {{"133;D;0"}, 0x08},
      {{"133;D; +0 "}, 0x08},
      {{"133;D;-2"}, 0x10},
      {{"133;D;x"}, 0},
      {{"133;D;0;err=x"}, 0x10},
      {{"133;D;1;err="}, 0x08},
      {{"133;I"}, 0x02},
      {{"633;I"}, 0},
      {{"133;AB"}, 0},
      {{"133;P;k=i"}, 0x01},
      {{"133;P;k=c"}, 0},
      {{"633;P"}, 0},
      {{"697;StartPrompt", "697;EndPrompt"}, 0x03},
      {{"697;ExitCode=0"}, 0},
      {{"697;PreExec", "697;Dir=/", "697;ExitCode=0"}, 0x0C},
      {{"697;PreExec", "697;ExitCode=x", "697;ExitCode=0"}, 0x04},
      {{"777;precmd", "777;preexec"}, 0x05},
      {{"1337;SetMark"}, 0x20},
      {{"1337;SetMark;x"}, 0},
      {{"9;12"}, 0x03},
      {{"9;4;1"}, 0},
      {{"133"}, 0},
  };
  for (const Case& c : cases)
    EXPECT_EQ(marker_of(c.commands), c.marker) << testing::PrintToString(std::vector(c.commands));
}

}  // namespace
}  // namespace parvex
