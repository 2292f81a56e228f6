/*
 * Pins down which hosts, ports, users and whole targets are accepted, and how a host is spelled
 * afterwards. The tables hold inputs beside the expected value or error text, so a case also shows
 * which check has answered. Many of them sit right at a limit, with a neighbor one step beyond it.
 */
#include "corvel/ssh/target.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

std::string text_of(const base::Result<std::string>& result) {
  return result ? *result : result.error().text;
}

TEST(SshTarget, AHostIsWrittenInOneWay) {
  constexpr const char* invalid = "Invalid SSH hostname or alias";
  const std::string label(63, 'a');
  // 3 * 63 + 3 dots + 61 = 253, the longest name. A final dot isn't counted, so it may follow. One
  // more 'b' makes 254 while its label has only 62, so the total length alone refuses it.
  const std::string longest = label + "." + label + "." + label + "." + std::string(61, 'b');
  const std::pair<std::string, std::string> cases[] = {
      {"Example.ORG", "example.org"},
      {"host_1.", "host_1."},
      {"10.0.0.1", "10.0.0.1"},
      {"2001:DB8:0::1", "2001:db8::1"},
      {label, label},
      {label + "a", invalid},
      {longest + ".", longest + "."},
      {longest + "b", invalid},
      {"", invalid},
      {".", invalid},
      {"a..b", invalid},
      {"-oProxyCommand=x", invalid},
      {"a-.org", invalid},
      {"фея", invalid},
      {"fe80::1%2", invalid},
  };
  for (const auto& [text, host] : cases) EXPECT_EQ(text_of(validate_ssh_host(text)), host) << text;
}

TEST(SshTarget, APortIsADecimalNumber) {
  // Leading zeros don't make it octal, which would give 18.
  EXPECT_EQ(parse_ssh_port("0022"), 22);
  EXPECT_EQ(parse_ssh_port("65535"), 65535);
  // "0" is a number but no port, and 65536 is one more than 16 bits hold.
  for (const char* text : {"", "0", "65536", "+22", " 22", "2 2", "0x16"})
    EXPECT_FALSE(parse_ssh_port(text)) << text;
}

TEST(SshTarget, AUserCannotBeAnOption) {
  for (const char* name : {"Admin", "_a", "a.b-c_d", "0"}) EXPECT_TRUE(validate_ssh_user(name));
  for (const char* name : {"", "_", "__a", "-l", ".a", "a b", "a@b", "я"})
    EXPECT_FALSE(validate_ssh_user(name)) << name;
}

TEST(SshTarget, IsCheckedWhole) {
  const SshTarget good{.host = "h", .port = 22, .login = "me"};
  EXPECT_TRUE(validate_ssh_target(good));
  // One change to a good target and the error it must cause; a null text means that the target
  // stays valid.
  struct Case {
    void (*change)(SshTarget& target);
    const char* text;
  };
  constexpr const char* path = "SSH: нужен локальный абсолютный путь без подстановок";
  // The pipe of the default agent is refused as an identity and accepted as an agent, and the bare
  // pipe prefix without a name is refused even there.
  const Case cases[] = {
      {[](SshTarget& t) { t.port = 0; }, "Недопустимый адрес SSH"},
      {[](SshTarget& t) { t.host = "H"; }, "Недопустимый адрес SSH"},
      {[](SshTarget& t) { t.host = "-h"; }, "Invalid SSH hostname or alias"},
      {[](SshTarget& t) { t.login = std::string(256, 'a'); }, "Недопустимый адрес SSH"},
      {[](SshTarget& t) { t.login = "-l"; }, "Invalid SSH username"},
      {[](SshTarget& t) { t.identity = "/k%h"; }, path},
      {[](SshTarget& t) { t.identity = default_ssh_agent; }, path},
      {[](SshTarget& t) { t.agent = default_ssh_agent; }, nullptr},
      {[](SshTarget& t) { t.agent = "/run/agent"; }, nullptr},
      {[](SshTarget& t) { t.agent = R"(\\.\pipe\)"; }, path},
  };
  for (const Case& c : cases) {
    // A fresh copy for each case, so that changes don't add up.
    SshTarget target = good;
    c.change(target);
    auto checked = validate_ssh_target(target);
    // The pointer difference prints the index of the case that failed.
    EXPECT_EQ(checked ? "" : checked.error().text, c.text ? c.text : "") << &c - cases;
  }
}

}  // namespace
}  // namespace corvel
