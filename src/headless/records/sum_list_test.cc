/*
 * Checks the sum list through its two public functions, with one mixed text for the reader and
 * short lists of names for the name check.
 */
#include "headless/records/sum_list.h"

#include <gtest/gtest.h>

#include <vector>

namespace headless {
namespace {

std::vector<FileSum> sums_of(std::string_view text) {
  std::vector<FileSum> sums;
  while (auto sum = parse_sum_line(text)) sums.push_back(*sum);
  return sums;
}

TEST(SumList, SkipsLinesThatAreNoSums) {
  const std::string digest(64, 'a');
  const std::string upper(64, 'A');
  // After two good lines come near misses: one space, a tab, 65 digits, 63 digits, a 'g' among the
  // digits, and two empty names. The last line is good although no line feed ends it.
  std::string text = digest + "  one\n" + upper + " *two three\r\n" +  //
                     digest + " single\n" + digest + "\ttab\n" + digest + "a  long\n" +
                     digest.substr(1) + "  short\n" + "g" + digest.substr(1) + "  letter\n" +
                     digest + "  \n\n" + digest + "  \r\n" + digest + "  last";
  EXPECT_EQ(sums_of(text),
            (std::vector<FileSum>{{digest, "one"}, {digest, "two three"}, {digest, "last"}}));
  EXPECT_TRUE(sums_of("").empty());
}

TEST(SumList, NamesAreSafeAndComeOnce) {
  auto is_bad = [](std::vector<std::string> names) {
    std::vector<FileSum> sums;
    // The digest may stay empty, as the check looks at names alone.
    for (std::string& name : names) sums.push_back({"", std::move(name)});
    return sum_list_has_bad_name(sums);
  };
  EXPECT_FALSE(is_bad({}));
  EXPECT_FALSE(is_bad({"ondrel-headless-0.5.57-linux-x86_64.tar.gz", "a+b", "..."}));
  for (const char* name : {".", "..", "a b", "a/b", "a\\b", "ж"})
    EXPECT_TRUE(is_bad({name})) << name;
  EXPECT_TRUE(is_bad({"a", "b", "a"}));
}

}  // namespace
}  // namespace headless
