/*
 * Checks which variable decides each folder, by changing the environment of the test process
 * itself.
 */
#include "headless/paths/paths.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/os/environment.h"

namespace headless {
namespace {

TEST(Paths, TheConfigurationFolderFollowsTheFirstVariableThatSaysSomething) {
  setenv("APPDATA", "/home/me/.config", 1);
  setenv("ONDREL_CONFIG_DIR", "relative/is fine", 1);
  EXPECT_EQ(config_dir(), "relative/is fine");
  setenv("ONDREL_CONFIG_DIR", "", 1);
  EXPECT_EQ(config_dir(), "/home/me/.config/ondrel");
  unsetenv("APPDATA");
  EXPECT_EQ(config_dir(), std::nullopt);
}

TEST(Paths, AreKnownOnceTheEnvironmentIsFilled) {
  // Clears whatever the machine or an earlier test has set, so that only HOME can supply the
  // folders.
  for (const char* name : {"APPDATA", "USERPROFILE", "XDG_CONFIG_HOME", "ONDREL_CONFIG_DIR"})
    unsetenv(name);
  setenv("HOME", "/home/me", 1);
  // HOME isn't read directly; it counts only after fill_environment() has derived the other
  // variables.
  EXPECT_EQ(home_dir(), std::nullopt);
  platform::fill_environment();
  EXPECT_EQ(home_dir(), "/home/me");
  EXPECT_EQ(config_dir(), "/home/me/.config/ondrel");
}

}  // namespace
}  // namespace headless
