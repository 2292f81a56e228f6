// Code in its colours, by the module that the programs load.
#include "highlight/highlight.h"

#include <gtest/gtest.h>

#include <string>

namespace highlight {
namespace {

/// "K(int) a = N(1)"; "plain" where nobody knows the language.
std::string coloured(std::string_view name, std::string_view text) {
  // One highlighter takes all lines in order, as a comment or string that is left open carries
  // over from one to the next.
  LineHighlighter highlight = choose_grammar(name, text);
  if (!highlight) return "plain";
  StyleRuns runs;
  for (size_t at = 0; at < text.size();) {
    const size_t end = std::min(text.find('\n', at), text.size());
    // The line goes in without its feed, and `at` makes the offsets of its runs count from the
    // start of the text.
    EXPECT_TRUE(highlight(text.substr(at, end - at), static_cast<uint32_t>(at), runs));
    at = end + 1;
  }
  std::string shown;
  size_t at = 0;
  for (const StyleRun& run : runs) {
    shown += text.substr(at, run.start - at);
    // The letters stand in the order of TokenStyle, K for Keyword to M for Meta. A style that is
    // added or moved there needs the same change here.
    shown += "KSCNHTM"[static_cast<size_t>(run.style)];
    shown += '(';
    shown += text.substr(run.start, run.end - run.start);
    shown += ')';
    at = run.end;
  }
  return shown + std::string(text.substr(std::min(at, text.size())));
}

TEST(Grammars, ColourCode) {
  EXPECT_EQ(coloured("/w/a.cc", "static int a = 0x1F;  // why"),
            "K(static) T(int) a = N(0x1F);  C(// why)");
  // The two runs stay apart because the feed at byte 6 belongs to neither: one ends at 6, the next
  // starts at 7.
  EXPECT_EQ(coloured("/w/a.cc", "/* one\ntwo */ return;"), "C(/* one)\nC(two */) K(return);")
      << "a line goes on where the one before ended";
  // Bytes and UTF-16 units differ here: "π" is two bytes and one unit, "😀" four bytes and two
  // units. Offsets that were not converted would cut the text in the wrong places.
  EXPECT_EQ(coloured("/w/a.py", "π = 'жук 😀' # 😀 да"), "π = S('жук 😀') C(# 😀 да)");
  EXPECT_EQ(coloured("/w/a.cc", "a;\n\uFEFFint b = 1;  // é"),
            "a;\n\uFEFFT(int) b = N(1);  C(// é)")
      << "files that were joined have byte order marks in the middle";
  EXPECT_EQ(coloured("/w/a.md", "# Title\nsome **bold** `code`"),
            "H(# Title)\nsome T(**bold**) S(`code`)");
  EXPECT_EQ(coloured("/w/a.json", "{\"a\": [1, \"b\"]}"), "{K(\"a\"): [N(1), S(\"b\")]}");
  EXPECT_EQ(coloured("/w/a.diff", "-old\n+new\n same"), "C(-old)\nS(+new)\n same");
}

TEST(Grammars, AreChosenByNameOrFirstLine) {
  struct Case {
    const char* name;
    const char* text;
    bool is_known;
  };
  const Case cases[] = {
      {"/w/Makefile", "all:", true},
      {"/w/a.tar.gz", "", false},
      {"/w/notes.txt", "int a;", false},
      {"", "#!/bin/sh", false},
      {"/w/run", "#!/bin/sh\r\necho", true},
      {"/w/run", "#!/usr/bin/env -S python3.11 -u", true},
      {"/w/run", "#!/opt/nobody-knows", false},
      {"/w/vector", "// Containers -*- C++ -*-", true},
      {"/w/go", "a game", false},
      {"/w/run", "run -*-", false},
      // Words beside a fence.
      {"go", "", true},
      {"Python", "", true},
      {"c++", "", true},
      {"golang", "", true},
      {"text", "", false},
      {"жук", "", false},
  };
  for (const Case& each : cases)
    EXPECT_EQ(choose_grammar(each.name, each.text) != nullptr, each.is_known)
        << each.name << ": " << each.text;
  // The line has 10 + 16384 bytes. It names a shell, but is expected to be too long to be looked
  // at.
  const std::string long_line = "#!/bin/sh " + std::string(16 << 10, 'x');
  EXPECT_FALSE(choose_grammar("/w/run", long_line));
}

TEST(Grammars, LeaveALineAloneThatIsTooLong) {
  LineHighlighter highlight = choose_grammar("/w/a.cc", "");
  StyleRuns runs;
  // One byte more than the limit of 16384. The refused line must leave the highlighter fit for the
  // next one.
  EXPECT_FALSE(highlight(std::string((16 << 10) + 1, '1'), 0, runs));
  EXPECT_TRUE(highlight("1", 0, runs));
  EXPECT_EQ(runs, (StyleRuns{{0, 1, TokenStyle::Number}}));
}

}  // namespace
}  // namespace highlight
