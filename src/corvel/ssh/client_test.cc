/*
 * Builds commands for a made-up server and looks at their arguments, environment and folder; no
 * ssh is started. The fixture holds a target whose key is a real but empty file, and lets each
 * test change that target or the SSH_AUTH_SOCK variable before it builds. As the variable belongs
 * to the whole process, the fixture puts it back at the end.
 */
#include "corvel/ssh/client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "corvel/ssh/testing/ssh_server.h"
#include "platform/os/environment.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using ::testing::ElementsAreArray;

const HostKey ed25519 = nobodys_host_key();
const HostKey rsa = normalize_host_key("ssh-rsa", "AAAAB3NzaC1yc2EAAAABAwAAAAFV").value();

class KeyOnlyCommand : public testing::Test {
 protected:
  // Empty will do, since only the kind of the file is checked, not what it contains.
  KeyOnlyCommand() { testing::write_file(*target_.identity, ""); }
  // agent_ was read before any test changed the variable. One that was unset comes back empty,
  // which find_agent treats the same.
  ~KeyOnlyCommand() override { set_agent(agent_.c_str()); }

  static void set_agent(const char* socket) { setenv("SSH_AUTH_SOCK", socket, 1); }
  base::Result<SshCommand> build(const SshTail& tail = "id", const HostKey& key = ed25519) const {
    return build_key_only_command({"/usr/bin/ssh", ""}, target_, key, tail);
  }
  /// The arguments behind those that are always the same.
  std::vector<std::string> build_rest(const SshTail& tail, const HostKey& key = ed25519) const {
    std::vector<std::string> arguments = build(tail, key).value().command.arguments;
    // Skips the 5 arguments from "-F" to "-x" and 28 fixed options of two arguments each, 61 in
    // all. The 28 must follow the length of fixed_options.
    return {arguments.begin() + 5 + 2 * 28, arguments.end()};
  }
  std::string error() const {
    auto built = build();
    return built ? "" : built.error().text;
  }

  testing::TempFolder folder_;
  SshTarget target_{.host = "::1", .port = 2222, .login = "me", .identity = folder_ / "my key"};
  const std::string agent_ = platform::environment_variable("SSH_AUTH_SOCK").value_or("");
};

TEST_F(KeyOnlyCommand, EndsWithWhatItIsFor) {
  const std::string key = "IdentityFile=\"" + folder_.path() + "/my key\"";
  EXPECT_THAT(build_rest("echo 'a b'"),
              ElementsAreArray({"-o", "HostKeyAlgorithms=ssh-ed25519", "-o", "IdentitiesOnly=yes",
                                "-o", key.c_str(), "-o", "IdentityAgent=none", "-p", "2222", "-l",
                                "me", "--", "::1", "echo 'a b'"}));
  target_.identity.reset();
  platform::SocketAddress gateway = *platform::SocketAddress::parse("[::1]:7000");
  EXPECT_THAT(build_rest(gateway, rsa),
              ElementsAreArray({"-o", "HostKeyAlgorithms=rsa-sha2-512,rsa-sha2-256", "-o",
                                "IdentityFile=none", "-o", "IdentityAgent=none", "-p", "2222", "-l",
                                "me", "-W", "[::1]:7000", "--", "::1"}));
}

TEST_F(KeyOnlyCommand, KnowsOnlyThePinnedKey) {
  SshCommand command = build().value();
  EXPECT_EQ(testing::read_file(command.folder.path() + "/known_hosts"),
            "ondrel-headless-owner-v1 " + ed25519.line + "\n");
  // One key's line with another's fingerprint: refused before a folder is made.
  EXPECT_EQ(build("id", {ed25519.line, rsa.fingerprint}).error().text,
            "Закреплённый ключ SSH не совпадает с отпечатком");
}

TEST_F(KeyOnlyCommand, AsksTheAgentThatIsThereNow) {
  target_.agent = default_ssh_agent;
  set_agent("/run/agent.7");
  EXPECT_EQ(build().value().command.environment["SSH_AUTH_SOCK"], "/run/agent.7");
  set_agent("");
  EXPECT_FALSE(build().value().command.environment.contains("SSH_AUTH_SOCK"));
  target_.agent = "/run/own";
  EXPECT_EQ(build().value().command.environment["SSH_AUTH_SOCK"], "/run/own");
}

TEST_F(KeyOnlyCommand, NeedsAKeyFromSomewhere) {
  // Nothing lies at this path. That is refused without an agent and with an empty variable, but
  // accepted once an agent is named, though nobody asks it for the key.
  target_.identity = folder_ / "none";
  EXPECT_EQ(error(), "SSH: файл ключа не найден. Проверьте путь IdentityFile в профиле Host.");
  target_.agent = default_ssh_agent;
  set_agent("");
  EXPECT_EQ(error(), "SSH: файл ключа не найден. Проверьте путь IdentityFile в профиле Host.");
  set_agent("/run/agent");
  EXPECT_EQ(error(), "");
  // A folder is refused even though the agent is still set.
  target_.identity = folder_.path();
  EXPECT_EQ(error(), "IdentityFile должен указывать на локальный файл");
}

}  // namespace
}  // namespace corvel
