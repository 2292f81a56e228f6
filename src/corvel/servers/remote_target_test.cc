/*
 * Checks that both prefixes give their own kind of target, and that each sort of bad text gets its
 * own message.
 */
#include "corvel/servers/remote_target.h"

#include <gtest/gtest.h>

namespace corvel {
namespace {

TEST(RemoteTarget, IsADistributionOrAServer) {
  EXPECT_EQ(parse_remote_target("wsl:Ubuntu-22.04"), RemoteTarget(WslDistro{"Ubuntu-22.04"}));
  EXPECT_EQ(parse_remote_target("ssh:me@host:22"), RemoteTarget(SshEntry{"host", "me", 22}));
  for (const char* text : {"", "wsl", "WSL:Debian", "host"}) {
    EXPECT_EQ(parse_remote_target(text).error().text,
              "Expected wsl:<distro> or ssh:<alias|user@host[:port]>");
  }
  // These have the right prefix, so the refusal comes from `validate_wsl_distro` and not from the
  // prefix check.
  for (const char* text : {"wsl:", "wsl:-d", "wsl:../x", "wsl:Ubuntu ", "wsl:a -b"})
    EXPECT_TRUE(parse_remote_target(text).error().text.starts_with("Недопустимое имя WSL")) << text;
}

}  // namespace
}  // namespace corvel
