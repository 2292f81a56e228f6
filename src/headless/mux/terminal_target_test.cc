/*
 * Checks that each valid key survives parsing and writing unchanged, that malformed keys are
 * refused, and which display names give way to a label.
 */
#include "headless/mux/terminal_target.h"

#include <gtest/gtest.h>

namespace headless {
namespace {

TEST(TerminalTarget, AKeyNamesATargetAndBack) {
  struct Case {
    const char* key;
    const char* name;
    const char* labelled;
  };
  // A label replaces the host or the route, but neither a distro nor the last step of a far
  // target. That is why the local and WSL rows have the same name twice.
  const Case cases[] = {
      {"local", "Local Mux", "Local Mux"},
      {"wsl:Debian", "WSL Mux · Debian", "WSL Mux · Debian"},
      {"ssh:me@host:22", "SSH Mux · me@host:22", "SSH Mux · Work"},
      {"far:office", "Far Mux · office", "Far Mux · Work"},
      {"far:office/wsl:a/b", "Far Mux · office · WSL a/b", "Far Mux · Work · WSL a/b"},
      {"far:office/ssh:h", "Far Mux · office · SSH h", "Far Mux · Work · SSH h"},
  };
  for (const Case& c : cases) {
    std::optional<TerminalTarget> target = parse_target_key(c.key);
    ASSERT_TRUE(target) << c.key;
    EXPECT_EQ(target_key(*target), c.key);
    EXPECT_EQ(display_name({*target}), c.name);
    EXPECT_EQ(display_name({*target}, "Work"), c.labelled);
  }
  // Prefixes are case-sensitive and need text behind them, and "far:a/b/ssh:h" fails because its
  // last step would be "b/ssh:h".
  for (const char* key : {"", "Local", "LOCAL", "wsl:", "ssh:", "far:", "far", "far:/wsl:x",
                          "far:r/", "far:r/local", "far:r/wsl:", "far:a/b/ssh:h", "pellam:x"}) {
    EXPECT_FALSE(parse_target_key(key)) << key;
  }
}

TEST(TerminalTarget, OtherBackendsHaveNamesToo) {
  EXPECT_EQ(display_name({TerminalBackend::PellamLocal{}}), "Local Pellam");
  // The label "x" is passed to show that it is ignored here.
  EXPECT_EQ(display_name({TerminalBackend::PellamWsl{"Debian"}}, "x"), "WSL Pellam / Debian");
  EXPECT_EQ(display_name({TerminalBackend::PellamSsh{"host"}}, "Work"), "SSH Pellam / Work");
  EXPECT_EQ(display_name({TerminalBackend::LlmChat{"notes"}}, "x"), "LLM chat / notes");
  // Equal text in different alternatives must not compare equal.
  EXPECT_NE((TerminalBackend{TerminalBackend::PellamWsl{"a"}}),
            (TerminalBackend{TerminalBackend::PellamSsh{"a"}}));
}

}  // namespace
}  // namespace headless
