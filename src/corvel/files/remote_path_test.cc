/*
 * Tables of inputs and expected results pin down the rules for path text from a remote machine.
 * The first tests normalise absolute paths and place relative ones against a shell's folder. The
 * later ones cut paths into folders and names, group words by folder and tell which words look
 * like files. What is refused comes back as an empty optional, which the tables spell as a word.
 */
#include "corvel/files/remote_path.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

// Stands in for an empty optional through value_or. It can't be mistaken for a result, since an
// accepted path begins with a slash or a drive.
constexpr const char* none = "none";

TEST(PathText, IsNormalised) {
  struct Case {
    const char* path;
    const char* normalized;
  };
  // A backslash separates only in a drive path: "/a\\b" stays as it is, while
  // "C:\\Users\\x\\..\\y" becomes "C:/Users/y". Going up from the root stays there, so
  // "c:/x/../.." ends at "c:/".
  const Case cases[] = {
      {"/a/./b/../c/", "/a/c"},
      {"/..", "/"},
      {"/a/..", "/"},
      {"/", "/"},
      {"/a//b", "/a/b"},
      {"/a\\b", "/a\\b"},
      {"C:\\Users\\x\\..\\y", "C:/Users/y"},
      {"c:/", "c:/"},
      {"c:/x/../..", "c:/"},
      {"C:/a:b", none},
      {"//server/share", none},
      {"C:/\\x", none},
      {"relative/x", none},
      {"C:", none},
      {"", none},
      {"/a\tb", none},
      {"/a\u0085", none},
  };
  for (const Case& test : cases)
    EXPECT_EQ(normalize_remote_path(test.path).value_or(none), test.normalized) << test.path;
}

TEST(PathText, MeansAPlaceForAShell) {
  struct Case {
    const char* cwd;
    const char* path;
    const char* place;
  };
  // An absolute path needs no folder, so it works even with an empty one. "~" and "~/x" are
  // refused because the home folder isn't known here, but "~bob/x" is an ordinary relative name.
  const Case cases[] = {
      {"/home/u/", "docs/a.md", "/home/u/docs/a.md"},
      {"/", "a", "/a"},
      {"/home/u", "../x", "/home/x"},
      {"/home/u", "/etc/x", "/etc/x"},
      {"", "/etc/x", "/etc/x"},
      {"", "x", none},
      {"/home/u", "", none},
      {"/home/u", "~", none},
      {"/home/u", "~/x", none},
      {"/home/u", "~bob/x", "/home/u/~bob/x"},
      {"/home/u", "~\\x", "/home/u/~\\x"},
      {"D:/w", "~\\x", none},
      {"D:\\w", "x\\y", "D:/w/x/y"},
      {"D:/w", "\\x", none},
      {"/w", "\\\\x", none},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(resolve_against_cwd(test.cwd, test.path).value_or(none), test.place)
        << test.cwd << " " << test.path;
  }
  EXPECT_EQ(join_home_path("/home/u//", "").value_or(none), "/home/u");
  EXPECT_EQ(strip_tilde_prefix("C:/Users/u", "~\\x"), "x");
  EXPECT_EQ(strip_tilde_prefix("/home/u", "~\\x"), std::nullopt);
}

TEST(PathText, IsSplitIntoFolders) {
  auto split = [](std::string_view reference, std::string_view path) {
    auto [parent, name] = split_parent_name(reference, path);
    return std::string(parent) + "|" + std::string(name);
  };
  EXPECT_EQ(split("/", "/a/b"), "/a/|b");
  EXPECT_EQ(split("/", "a\\b"), "|a\\b");
  // The reference decides what a backslash means in a path without a drive: "a\\b" is one name for
  // "/" and two for "C:/".
  EXPECT_EQ(split("C:/", "a\\b"), "a\\|b");
  EXPECT_EQ(split("/", "C:\\b"), "C:\\|b");

  using Folders = std::vector<std::string_view>;
  EXPECT_EQ(components_under_home("/a/b/c/d", std::nullopt), (Folders{"/a", "/a/b", "/a/b/c"}));
  EXPECT_EQ(components_under_home("/a/b/c/d", "/a/b"), (Folders{"/a/b", "/a/b/c"}));
  // Whole names are compared: "/a/b" isn't above "/a/bc/d", so the list starts from the top again.
  EXPECT_EQ(components_under_home("/a/bc/d", "/a/b"), (Folders{"/a", "/a/bc"}));
  EXPECT_EQ(components_under_home("C:/a/b", std::nullopt), (Folders{"C:/a"}));

  std::vector<std::string> words(15, "a/b.c");
  EXPECT_TRUE(group_paths_by_parent("/w", words).empty());
  // Fifteen words are too few to be grouped; these three make it eighteen. "/x.c" gets the empty
  // key of the root, and "plain" is in neither group.
  words.insert(words.end(), {"/x.c", "plain", "a/d.c"});
  auto groups = group_paths_by_parent("/w", words);
  EXPECT_EQ(groups.size(), 2u);
  EXPECT_EQ(groups["/w/a"].size(), 16u);
  EXPECT_EQ(groups[""], std::vector<std::string>{"/x.c"});
}

TEST(PathText, LooksLikeAFile) {
  for (const char* token : {"main.rs", ".bashrc", ".a-b@c", "src/main", "Makefile", "a\\b", "x/ж",
                            "./a.b", "журнал.txt", "a b.txt"})
    EXPECT_TRUE(is_openable_path_token(token)) << token;
  for (const char* token :
       {"main", ".", "..", "a/..", "x.", "file.123", "a.verylongextension", "http://a.b", "a|b.rs",
        "a/", "x/-", "", "-.-", "a\x01.txt", "Makefiles"})
    EXPECT_FALSE(is_openable_path_token(token)) << token;
  // The longest token that passes has 298 + 2 = 300 characters; one more is refused.
  EXPECT_TRUE(is_openable_path_token(std::string(298, 'a') + ".b"));
  EXPECT_FALSE(is_openable_path_token(std::string(299, 'a') + ".b"));
}

}  // namespace
}  // namespace corvel
