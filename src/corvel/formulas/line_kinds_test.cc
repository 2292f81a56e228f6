/*
 * Checks the kinds of lines by samples that match and near misses that must not; within the loops,
 * a failure prints its line.
 */
#include "corvel/formulas/line_kinds.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

TEST(LineKinds, KnowPrompts) {
  for (const char* line :
       {"$ ls", "  > x", "PS C:\\> dir", "# x", "╭─ me", "❯ ls", "me@host:~$ ls", "root@host:~# ls",
        "C:\\Users> dir", "[me@host src]$ ls", "me@host ~/src (main)> ls"})
    EXPECT_TRUE(is_prompt_line(line)) << line;
  // The "@" of "@param" is the first character, where the search for a user's name doesn't look,
  // and "❯" lacks the space that has to follow.
  for (const char* line : {"", "$x", "#x", "me@host", "a $ b", "❯", "cost: 5$", "@param a List<T>"})
    EXPECT_FALSE(is_prompt_line(line)) << line;
  for (const char* line : {"$ ls", "> x", "# install"})
    EXPECT_FALSE(is_prompt_in_code(line)) << line;
  EXPECT_TRUE(is_prompt_in_code("me@host:~$ ls"));
}

TEST(LineKinds, KnowWhatAgentsDo) {
  for (const char* line : {"✓ read a.cc", "✘  git push", "◆ x", "ERROR 5", "== x", "working · 3 s"})
    EXPECT_TRUE(is_agent_tool_line(line)) << line;
  for (const char* line : {"", "✓ done", "✓", "working", "read a.cc"})
    EXPECT_FALSE(is_agent_tool_line(line)) << line;
}

}  // namespace
}  // namespace corvel
