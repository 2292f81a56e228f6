// Our URLs must be a browser's: url_cases.txt holds texts and what Node's URL made of them.
// url_cases.mjs made it and says how to read it.
#include "base/unicode/url.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/json/parse.h"
#include "base/percent.h"

namespace base {
namespace {

// Puts the five parts in the order in which a case lists them, so that one comparison covers them
// all and a failure prints both sides whole.
std::string described(const Url& url) {
  return url.text() + " | " + url.username + " | " + url.password + " | " + url.host.text + " | " +
         url.path;
}

std::string described(const json::Value& parts) {
  std::string text;
  // The separator is left out while `text` is empty, so this form matches the one above only if
  // the first part, the whole URL, isn't empty.
  for (const json::Value& part : *parts.array())
    text += (text.empty() ? "" : " | ") + *part.string();
  return text;
}

TEST(Url, IsReadAsABrowserReadsIt) {
  std::ifstream file(URL_CASES);
  ASSERT_TRUE(file) << "can't read " << URL_CASES;
  size_t count = 0;
  for (std::string line; std::getline(file, line); ++count) {
    // A case is an array: the text, its base if that is a string, and the expected parts if they
    // are an array.
    json::Value test = json::parse(line).value();
    const json::Value& base_text = (*test.array())[1];
    const json::Value& parts = (*test.array())[2];
    std::optional<Url> base;
    // A base that isn't a string, or can't be read, leaves `base` empty, and the text is then read
    // with a null base.
    if (base_text.string()) base = read_url(*base_text.string());
    std::optional<Url> url = read_url(*(*test.array())[0].string(), base ? &*base : nullptr);
    EXPECT_EQ(url ? described(*url) : "no URL", parts.array() ? described(parts) : "no URL")
        << line;
  }
  // A file that is empty or cut short would pass the loop without a complaint.
  EXPECT_GT(count, 500u);
}

TEST(Url, IsReadByTheStandardWhereNodeIsNot) {
  auto relative = [](std::string_view text, std::string_view base_text) {
    std::optional<Url> base = read_url(base_text);
    std::optional<Url> url = read_url(text, &base.value());
    return url ? url->text() : "no URL";
  };
  // Against a base without "//" and with no path of levels, only a fragment by itself can be
  // resolved.
  EXPECT_EQ(relative("x#y", "mailto:a@b"), "no URL");
  EXPECT_EQ(relative("#y", "mailto:a@b"), "mailto:a@b#y");
  EXPECT_EQ(relative("..", "app://host/x"), "app://host/");
  EXPECT_EQ(relative("a^b", "http://host"), "http://host/a%5Eb");
  EXPECT_FALSE(read_url("http://\u05D0.org~/"));
}

TEST(Url, TellsWhatItsHostIs) {
  struct Case {
    const char* url;
    UrlHost host;
  };
  const Case cases[] = {
      {"https://a.b", {HostKind::Domain, "a.b"}},   {"http://127.1", {HostKind::IPv4, "127.0.0.1"}},
      {"http://[0::1]", {HostKind::IPv6, "[::1]"}}, {"app://A.b", {HostKind::Opaque, "A.b"}},
      {"file:///x", {HostKind::Domain, ""}},        {"mailto:x@y", {HostKind::None, ""}},
  };
  for (const Case& test : cases) EXPECT_EQ(read_url(test.url).value().host, test.host) << test.url;
}

TEST(Url, AnInternationalNameOfAMillionLettersIsRefusedAtOnce) {
  std::string name;
  // Two bytes in UTF-8, so the name has 2,000,000 bytes.
  for (int i = 0; i < 1'000'000; ++i) name += "\u00e9";
  EXPECT_FALSE(read_web_host(name));
}

}  // namespace
}  // namespace base
