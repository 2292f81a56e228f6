/*
 * Checks how an entered line is split, and what the search makes of a configuration file in a
 * temporary home folder. The lines go through a table that compares the joined fields or the error
 * text. The search results are flattened into strings, title first, then lines and actions, so one
 * comparison covers both content and order.
 */
#include "corvel/server_jobs/find_profiles.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/server_jobs/server_line.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using ::testing::ElementsAre;

TEST(ServerLine, NamesEntryInstanceAndPort) {
  struct Case {
    const char* text;
    const char* read;
  };
  constexpr const char* form = "Формат: user@host:port [экземпляр [порт шлюза]]";
  constexpr const char* bad_port = "Неверный порт шлюза";
  // Zero is a number that fits but no port, so it gets the text about the form; -1, a lone plus
  // and 65536 fail as numbers and get the other one. A plus before digits is accepted.
  const Case cases[] = {
      {"", " main 27027"},
      {" me@host:22\t", "me@host:22 main 27027"},
      {"host work  +7000", "host work 7000"},
      {"host work 0", form},
      {"host work -1", bad_port},
      {"host work +", bad_port},
      {"host work 65536", bad_port},
      {"host work 7000 x", form},
      {"host .work", form},
      {"host Current", form},
  };
  for (const Case& c : cases) {
    auto line = parse_server_line(c.text);
    EXPECT_EQ(line ? line->entry + " " + line->instance + " " + std::to_string(line->port)
                   : line.error().text,
              c.read)
        << c.text;
  }
}

class FindingProfiles : public testing::Test {
 protected:
  // Where a test leaves this out, there is no .ssh folder at all.
  void configure(std::string_view text) {
    std::filesystem::create_directory(home_ / ".ssh");
    testing::write_file(home_ / ".ssh/config", text);
  }

  /// The title, the lines and the actions behind the first one.
  std::vector<std::string> find(std::string_view text,
                                std::optional<headless::profile::Entry> replace = {}) {
    auto page = find_local_profiles(home_.path(), text, replace, {});
    if (!page) return {page.error().text};
    std::vector<std::string> seen{page->title};
    for (const PageLine& line : page->lines) seen.push_back(line.text);
    for (const PageAction& action : page->actions) seen.push_back(action.label);
    return seen;
  }

  testing::TempFolder home_;
};

constexpr const char* none = "Нет совпадений. Очистите поле для показа всех профилей.";

TEST_F(FindingProfiles, WithoutAConfigurationThereAreNone) {
  EXPECT_THAT(find(""), ElementsAre("Профили SSH · 0", none, "Найти"));
}

TEST_F(FindingProfiles, TheOneThatWasNamedComesFirst) {
  // Four Host blocks give three names: two are found and one, `odd`, is unsupported, so "*" is not
  // counted as a host.
  configure(R"(
Host build-old
  HostName old.example.org
  User me
Host build
  HostName build.example.org
  User deck
  Port 2222
Host odd
  ProxyJump build
Host *
  IdentityAgent SSH_AUTH_SOCK
)");
  constexpr const char* unsupported = "Не поддерживаются: 1. Нужен простой Host с User.";
  const std::string build = "build · deck@build.example.org:2222";
  const std::string old = "build-old · me@old.example.org:22";
  EXPECT_THAT(find(""), ElementsAre("Профили SSH · 2", unsupported, "Найти", build, old));
  EXPECT_THAT(find("BUILD-old"), ElementsAre("Профили SSH · 1", unsupported, "Найти", old));
  EXPECT_THAT(find("build"), ElementsAre("Профили SSH · 2", unsupported, "Найти", build, old));
  // Login and port differ from the configured ones; the host part "old.example.org" is enough.
  EXPECT_THAT(find("who@old.example.org:99 main"),
              ElementsAre("Профили SSH · 1", unsupported, "Найти", old));
  // The unsupported host is counted whether or not anything matches.
  EXPECT_THAT(find("nowhere"), ElementsAre("Профили SSH · 0", none, unsupported, "Найти"));
  // The third word is judged as a port before the fourth makes the line too long.
  EXPECT_THAT(find("a b c d"), ElementsAre("Неверный порт шлюза"));

  headless::profile::Entry server{.route = {.target = {.host = "host", .port = 22, .login = "me"},
                                            .instance = "main",
                                            .port = 7000}};
  // Trimmed to "deck@", this matches the login in the destination of `build`; the empty host part
  // must not bring in `build-old`.
  EXPECT_THAT(find(" deck@ ", server),
              ElementsAre("Профили SSH · 1", "Смена профиля · me@host:22 · main:7000", unsupported,
                          "Найти", build))
      << "what is searched for is no server of its own";
}

TEST_F(FindingProfiles, EndsWhenNobodyWaits) {
  // One host is needed, since the stop is looked at inside the loop over the names; without hosts
  // a page would come back.
  configure("Host a\nUser me\n");
  std::stop_source stop;
  stop.request_stop();
  auto page = find_local_profiles(home_.path(), "", {}, stop.get_token());
  EXPECT_EQ(page.error().text, "Операция отменена");
}

}  // namespace
}  // namespace corvel
