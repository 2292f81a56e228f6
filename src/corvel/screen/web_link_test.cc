/*
 * Checks in two tables which links are found in a line and which texts may be opened. The first
 * runs LinkCursor over a line and then looks from places within each link, so that both ways of
 * searching must agree. The second compares the parsed form, or the lack of one.
 */
#include "corvel/screen/web_link.h"

#include <gtest/gtest.h>

#include <vector>

namespace corvel {
namespace {

TEST(WebLink, IsFoundWithoutTheSentenceAroundIt) {
  struct Case {
    const char* line;
    std::vector<std::string> links;
  };
  const Case cases[] = {
      {"see https://a.b/c.", {"https://a.b/c"}},
      {"(see https://a.b/c_(d)).", {"https://a.b/c_(d)"}},
      {"[x](https://a.b/c)!", {}},
      {"(https://a.b/c), «https://a.b/d», <https://a.b/e>?",
       {"https://a.b/c", "https://a.b/d", "https://a.b/e"}},
      {"https://a.b/c,https://d.e;HTTP://f.g", {"https://a.b/c", "https://d.e", "HTTP://f.g"}},
      {"x,https://a.b", {}},
      {"\"https://a.b/c d\" https://e.f", {"https://a.b/c d", "https://e.f"}},
      {"\"https://a.b,https://c.d\" x", {"https://a.b", "https://c.d"}},
      {"ftp://a.b x://y :// https:/a", {}},
      {"\thttps://a.b\thttps://c.d/?q=[1]", {"https://a.b", "https://c.d/?q=[1]"}},
      {"", {}},
  };
  for (const Case& test : cases) {
    std::string_view line = test.line;
    std::vector<std::string> links;
    LinkCursor cursor(line);
    while (auto found = cursor.next_word_link()) {
      auto [start, end] = found->link;
      links.emplace_back(line.substr(start, end - start));
      // The pointer finds the same from every place within it, as far as it is in one word.
      for (size_t at = start; at < std::min(line.find_first_of(" \t", start), end); ++at)
        EXPECT_EQ(trim_link_candidate(line, link_bounds_at(line, at)), found->link) << line << at;
    }
    EXPECT_EQ(links, test.links) << line;
  }
}

TEST(WebLink, OpensOnlyWhatLeadsWhereItSeemsTo) {
  struct Case {
    const char* text;
    const char* url;  // null: it's no link
  };
  // What is refused in the host may stand in the path, as "%" and "@" do in one accepted case.
  // Port 80 disappears from http as its default, while 8080 stays.
  const Case cases[] = {
      {"HTTPS://Example.ORG", "https://example.org/"},
      {"http://a.b:8080/c?d#e", "http://a.b:8080/c?d#e"},
      {"https://пример.рф/ж", "https://xn--e1afmkfd.xn--p1ai/%D0%B6"},
      {"http://127.0.0.1/", "http://127.0.0.1/"},
      {"http://[::1]:80/", "http://[::1]/"},
      {"https://a.b/%D0%B6@x:y", "https://a.b/%D0%B6@x:y"},
      {"javascript:alert(1)//http://a.b", nullptr},
      {"ftp://a.b", nullptr},
      {"https://", nullptr},
      {"https://user@a.b", nullptr},
      {"https://a.b%2Ec", nullptr},
      {"https://a。b", nullptr},
      {"https://a\uFE0Fb", nullptr},
      {"https://a.b/\u200B", nullptr},
      {"https://a.b/%E2%80%8B", nullptr},
      {"https://a.b/\u00AD", nullptr},
      {"https://a.b/\u202Egnp.exe", nullptr},
      {"https://a.b/%zz", nullptr},
      {"https://a.b/%4", nullptr},
      {"https://a.b/c d", nullptr},
      {"https://a.b/<c>", nullptr},
      {"https://a.b:0", nullptr},
      {"https://a.b:70000", nullptr},
      {"https://a.b:", nullptr},
      {"https://127.1", nullptr},
      {"https://0x7f000001", nullptr},
      {"https://-a.b", nullptr},
      {"https://a..b", nullptr},
      {"https://a_b.c", nullptr},
  };
  for (const Case& test : cases) {
    std::optional<std::string> url = parse_web_link(test.text);
    // A null url and a refused link both become "no link", so they compare equal.
    EXPECT_EQ(url.value_or("no link"), test.url ? test.url : "no link") << test.text;
  }
  // A label may have 63 bytes; one more is refused.
  EXPECT_TRUE(parse_web_link("https://" + std::string(63, 'a') + ".b"));
  EXPECT_FALSE(parse_web_link("https://" + std::string(64, 'a') + ".b"));
}

}  // namespace
}  // namespace corvel
