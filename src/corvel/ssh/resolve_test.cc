/*
 * Checks how entered text and an SSH configuration become a target, and which configurations are
 * refused. The fixture gives each test its own home folder with an empty .ssh, and the tests write
 * real files and links there. Those tests go through resolve_ssh_entry and compare either the
 * entire target or the error text, where an empty string stands for success.
 */
#include "corvel/ssh/resolve.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "testing/temp_folder.h"

namespace corvel {
namespace {

using testing::write_file;

TEST(SshEntry, IsAnAliasOrAnAddress) {
  struct Case {
    const char* text;
    SshEntry entry;
    const char* error = "";
  };
  // The host loses its capitals but the user keeps them, and "0022" is read as the decimal number
  // 22.
  const Case cases[] = {
      {"lab", {.host = "lab"}},
      {"Admin@Host.Example:0022", {.host = "host.example", .user = "Admin", .port = 22}},
      {"me@[::1]", {.host = "::1", .user = "me"}},
      {"me@[::1]:2222", {.host = "::1", .user = "me", .port = 2222}},
      {"me@::1", {.host = "::1", .user = "me"}},
      {"me@[127.0.0.1]:1", {.host = "127.0.0.1", .user = "me", .port = 1}},
      {"[::1]x", {}, "Unexpected text after IPv6 address"},
      {"[::1", {}, "Missing ] in SSH IPv6 address"},
      {"[lab]", {}, "Invalid SSH IPv6 address"},
      {"lab:", {}, "SSH port must be a decimal number from 1 to 65535"},
      {"@lab", {}, "Invalid SSH username"},
      {"me@", {}, "Invalid SSH hostname or alias"},
  };
  for (const Case& c : cases) {
    auto entry = parse_ssh_entry(c.text);
    // Rows without an error text expect success, as the member defaults to "".
    EXPECT_EQ(entry ? "" : entry.error().text, c.error) << c.text;
    if (entry) EXPECT_EQ(*entry, c.entry) << c.text;
  }
}

class SshHome : public testing::Test {
 protected:
  SshHome() { std::filesystem::create_directory(home_ / ".ssh"); }

  void configure(std::string_view text) { write_file(home_ / ".ssh/config", text); }
  std::string error(std::string_view entry) {
    auto target = resolve_ssh_entry(entry, home_.path());
    return target ? "" : target.error().text;
  }

  testing::TempFolder home_;
};

TEST_F(SshHome, ADirectAddressUsesTheOneKeyThatIsThere) {
  SshTarget target{.host = "h", .port = 22, .login = "me", .agent = std::string(default_ssh_agent)};
  EXPECT_EQ(resolve_ssh_entry("me@h", home_.path()), target);
  // Empty files are enough here, as only their kind is looked at.
  write_file(home_ / ".ssh/id_rsa", "");
  target.identity = home_ / ".ssh/id_rsa";
  EXPECT_EQ(resolve_ssh_entry("me@h", home_.path()), target);
  write_file(home_ / ".ssh/id_ed25519", "");
  EXPECT_EQ(error("me@h"),
            "Обнаружено несколько ключей SSH. Укажите один IdentityFile в профиле Host");
  std::filesystem::remove(home_ / ".ssh/id_ed25519");
  // The link leads to a plain file and is refused all the same. The error is about this path and
  // not about several keys, because id_ed25519 is looked at before id_rsa.
  std::filesystem::create_symlink("id_rsa", home_ / ".ssh/id_ed25519");
  EXPECT_EQ(error("me@h"), "Не удалось проверить локальный путь ключа SSH");
  // Without the folder there's no key either, which is no error as the agent remains.
  std::filesystem::remove_all(home_ / ".ssh");
  EXPECT_EQ(error("me@h"), "");
}

TEST_F(SshHome, AnAliasHasWhatItsProfileSays) {
  // The User line above the first Host holds for all of them, and the first value wins: "agent"
  // sets "me" but logs in as "everybody".
  configure(R"(
    User everybody
    Host lab Other
      HostName Lab.Example.org
      Port=2222
      IdentityFile "~/my keys/lab"  # the new one
    Host agent
      User me
      IdentityAgent $SSH_AUTH_SOCK
    Host socket
      IdentityAgent ~/agent
      IdentityFile none
    Host bare
      IdentityAgent none
  )");
  auto resolve = [&](const char* alias) { return resolve_ssh_entry(alias, home_.path()).value(); };
  const std::string agent(default_ssh_agent);
  // "LAB" finds "Host lab", so case doesn't matter. The profile names a key file and no agent, so
  // the target has no agent.
  EXPECT_EQ(resolve("LAB"), (SshTarget{.host = "lab.example.org",
                                       .port = 2222,
                                       .login = "everybody",
                                       .identity = home_ / "my keys/lab"}));
  EXPECT_EQ(resolve("agent"),
            (SshTarget{.host = "agent", .port = 22, .login = "everybody", .agent = agent}));
  EXPECT_EQ(
      resolve("socket"),
      (SshTarget{.host = "socket", .port = 22, .login = "everybody", .agent = home_ / "agent"}));
  // With the agent off and no default key in .ssh, nothing is left to log in with.
  EXPECT_EQ(error("bare"), "Для этого профиля требуется IdentityFile");
  EXPECT_EQ(error("lab:22"), "Укажите Host или user@host:port");
  EXPECT_EQ(error("nobody"), "Нет такого Host в ~/.ssh/config. Укажите user@host:port");
}

TEST_F(SshHome, WhatCannotBeFollowedIsRefused) {
  constexpr const char* unsupported =
      "Параметр профиля не поддерживается. Для Corvel задайте простой Host с HostName, User, Port, "
      "IdentityFile или IdentityAgent";
  constexpr const char* one_value = "SSH: ожидалось одно значение параметра профиля";
  constexpr const char* simple_hosts = "Corvel поддерживает только простые имена Host и Host *";
  // An unsupported option counts only if its block applies: under "Host b" it's ignored for "a",
  // under "Host *" it isn't. "YES" is understood in capitals, and the error then comes from the
  // missing key.
  const std::pair<const char*, const char*> cases[] = {
      {"Host a\nUser me\nHost b\nCompression yes", ""},
      {"Host a\nUser me\nHost *\nCompression yes", unsupported},
      {"Host a\nUser me\nPROXYCOMMAND nc %h %p",
       "Corvel требует прямой SSH-профиль без ProxyJump, ProxyCommand, LocalCommand или "
       "RemoteCommand"},
      {"Host a\nUser me too", one_value},
      {"Host a\nUser 'me", one_value},
      {"Host a\nUser", one_value},
      {"Host a\nUser me\nIdentitiesOnly YES", "Для этого профиля требуется IdentityFile"},
      {"Host a\nUser me\nIdentitiesOnly maybe", "Ожидалось IdentitiesOnly yes или no"},
      {"Host a\nUser me\nIdentityFile /a\nIdentityFile /b", "Для Corvel укажите один IdentityFile"},
      {"Host a\nUser me\nIdentityFile id", "SSH: нужен локальный абсолютный путь без подстановок"},
      {"Host a", "Укажите User в SSH-профиле"},
      {"Host a !b", simple_hosts},
      {"Host a*", simple_hosts},
      {"Host # a", "SSH: после Host нужно имя профиля"},
      {"Match all", "Corvel не выполняет Match. Укажите user@host:port"},
  };
  for (const auto& [text, expected] : cases) {
    configure(text);
    EXPECT_EQ(error("a"), expected) << text;
  }
}

TEST_F(SshHome, OnlyConfigurationIsIncluded) {
  constexpr const char* include =
      "SSH: до первого Host можно подключить локальный ssh_config в домашней папке или .conf в "
      "~/.ssh. Вложенные Include и шаблоны не поддерживаются.";
  constexpr const char* unreadable = "SSH: не удалось безопасно прочитать файл Include";
  write_file(home_ / ".ssh/a.conf", "User me\nHost a");
  write_file(home_ / "ssh_config", "Host a\nUser me");
  // Same content as ssh_config, so it's refused for its name alone.
  write_file(home_ / "notes.txt", "Host a\nUser me");
  // a.conf may be included directly, so what is refused here is the nesting.
  write_file(home_ / ".ssh/nested.conf", "Include a.conf");
  // The target can be included by its own path; the link to it can't.
  std::filesystem::create_symlink(home_ / "ssh_config", home_ / ".ssh/link.conf");
  // In the last case A.conf and a.conf differ only in case and still count as the same file.
  const std::pair<std::string, const char*> cases[] = {
      {"Include a.conf", ""},
      {"Include ~/ssh_config", ""},
      {"Include " + (home_ / ".ssh/a.conf"), ""},
      {"Host a\nInclude a.conf", include},
      {"Include ~/notes.txt", include},
      {"Include *.conf", include},
      {"Include ~root/ssh_config", include},
      {"Include /etc/ssh/ssh_config", include},
      {"Include nested.conf", include},
      {"Include ../ssh_config", "SSH: нужен локальный абсолютный путь без подстановок"},
      {"Include missing.conf", unreadable},
      {"Include link.conf", unreadable},
      {"IdentityFile ~/.ssh/A.conf\nInclude a.conf",
       "SSH: файл IdentityFile нельзя читать как Include"},
  };
  for (const auto& [text, expected] : cases) {
    configure(text);
    EXPECT_EQ(error("a"), expected) << text;
  }
}

TEST_F(SshHome, AllFilesTogetherHaveALimit) {
  constexpr size_t limit = 1 << 20;
  std::string text = "Include a.conf\nHost a\nUser me\n#";
  write_file(home_ / ".ssh/a.conf", "#");
  // The '#' that ends the text makes the filler a comment, and a.conf adds 1 byte. A configuration
  // of limit - 1 makes exactly 1,048,576 together and passes; one of limit fits alone but fails at
  // the Include; limit + 1 fails by itself, with another message.
  configure(text + std::string(limit - 1 - text.size(), '-'));
  EXPECT_EQ(error("a"), "");
  configure(text + std::string(limit - text.size(), '-'));
  EXPECT_EQ(error("a"), "SSH: не удалось безопасно прочитать файл Include");
  configure(text + std::string(limit + 1 - text.size(), '-'));
  EXPECT_EQ(error("a"), "Не удалось прочитать локальный ~/.ssh/config. Укажите user@host:port");
}

TEST(SshConfigLine, HasAKeywordAndTheRest) {
  using Line = std::pair<std::string_view, std::string_view>;
  // Spaces, tabs, a carriage return and even two byte order marks are dropped around keyword and
  // value.
  for (const char* line : {"Port=22", "Port = 22 ", "\tPort 22\r", "\uFEFF\uFEFFPort\t22"})
    EXPECT_EQ(parse_ssh_config_line(line), Line("Port", "22")) << line;
  // One '=' is a separator; a second belongs to the value.
  EXPECT_EQ(parse_ssh_config_line("Port==22"), Line("Port", "=22"));
  EXPECT_EQ(parse_ssh_config_line("Port"), Line("Port", ""));
  // A '#' further on is left in the rest; only a line whose first visible character is one gets
  // skipped.
  EXPECT_EQ(parse_ssh_config_line("User me # too"), Line("User", "me # too"));
  for (const char* line : {"", "  ", " # Port 22"})
    EXPECT_FALSE(parse_ssh_config_line(line)) << line;
}

}  // namespace
}  // namespace corvel
