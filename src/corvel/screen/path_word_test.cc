/*
 * Checks by tables how a token is split into path, line and column, how far a quoted word reaches,
 * and which words of a whole line pass as paths. The results are turned into text first, so that a
 * table can hold them as plain strings and a failed case can be read at once.
 */
#include "corvel/screen/path_word.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace corvel {
namespace {

// No result and a path called "none" give the same text, so a table can't tell them apart.
std::string described(const std::optional<PathLocation>& location) {
  if (!location) return "none";
  std::string text(location->path);
  if (location->line) text += fmt::format(" line {}", *location->line);
  if (location->column) text += fmt::format(" column {}", *location->column);
  return text;
}

TEST(PathLocation, HasLineAndColumn) {
  struct Case {
    const char* token;
    const char* location;
  };
  // The long row of nines doesn't fit 64 bits, so the token is turned down whole and not kept as a
  // path with a colon. The last two hold control characters, DEL and, as two bytes of UTF-8,
  // U+0085.
  const Case cases[] = {
      {"src/main.rs:12:5", "src/main.rs line 12 column 5"},
      {"src/main.rs:12", "src/main.rs line 12"},
      {"notes.txt#L7", "notes.txt line 7"},
      {"notes.txt#Lab", "notes.txt#Lab"},
      {"notes.txt#L+", "none"},
      {"file.txt:0", "file.txt line 1"},
      {"file.txt:abc", "file.txt:abc"},
      {"file.txt:99999999999999999999", "none"},
      {"C:\\dir\\file.txt:9", "C:\\dir\\file.txt line 9"},
      {"`my notes.txt`", "my notes.txt"},
      {"'my notes.txt:3'", "my notes.txt line 3"},
      {"\"a.txt\":3", "a.txt line 3"},
      {"'a.txt", "none"},
      {"''", "none"},
      {"'", "none"},
      {":12:5", "none"},
      {"", "none"},
      {"https://host/a.txt:4", "none"},
      {"a\x7F.txt", "none"},
      {"a\u0085.txt", "none"},
  };
  for (const Case& test : cases)
    EXPECT_EQ(described(path_location_in_token(test.token)), test.location) << test.token;
}

TEST(PathLocation, QuotesKeepAWordTogether) {
  struct Case {
    std::string_view text;
    size_t length;
  };
  // A quote without its partner doesn't hold the word together, so 'a b ends at the first blank.
  // In x:'a b' the colon lets the quote count, while the one in don't is an apostrophe.
  const Case cases[] = {
      {"ab cd", 2},   {"\tab", 0},        {"", 0},
      {"'a b' c", 5}, {"'a b',c d", 7},   {"'a b", 2},
      {"x:'a b'", 7}, {"don't can't", 5}, {"`a\tb`", 5},
  };
  for (const Case& test : cases) EXPECT_EQ(link_token_end(test.text), test.length) << test.text;
}

TEST(PathWord, IsWhatCouldNameAFileAndNothingElse) {
  struct Case {
    const char* line;
    const char* words;
  };
  const Case cases[] = {
      {"error: src/main.rs:12:5, see (README) or <a.txt>.",
       "[src/main.rs line 12 column 5][README][a.txt]"},
      {"'my notes.txt': missing", "[my notes.txt]"},
      {"C:\\x\\a.txt C:/x/a.txt:4 a\\b", "[C:\\x\\a.txt][C:/x/a.txt line 4][a\\b]"},
      {"main.rs:7 localhost.dev:80", "[main.rs line 7][localhost.dev line 80]"},
      {"mailto:a.b tel:110 http:80 host:dir/a.txt a:b:c.txt", ""},
      {"//server/a.txt \\\\server\\a.txt https://a.b/c.txt", ""},
      {"a\u200B.txt plain words . .. -", ""},
      {"( [ { , <", ""},
  };
  auto found = [](std::string_view line, bool is_cut) {
    std::string words;
    PathWordCursor cursor(line, is_cut);
    while (auto word = cursor.next()) words += "[" + described(word->location) + "]";
    return words;
  };
  for (const Case& test : cases) EXPECT_EQ(found(test.line, false), test.words) << test.line;
  EXPECT_EQ(found("a.txt b.txt", true), "[a.txt]") << "the last word may go on";
  EXPECT_EQ(found("a.txt", true), "");
  // The blank shows that the word is complete, even though the line is cut.
  EXPECT_EQ(found("a.txt ", true), "[a.txt]");
}

}  // namespace
}  // namespace corvel
