/*
 * Sets both variables for each case in turn and compares the folder, or the text of the error,
 * with what is expected. The environment belongs to the whole process, so each case sets or
 * removes both.
 */
#include "corvel/profile/config_dir.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace corvel {
namespace {

void set_variable(const char* name, const char* value) {
  if (value) {
    setenv(name, value, 1);
  } else {
    unsetenv(name);
  }
}

TEST(ConfigDir, ComesFromTheFirstVariableThatIsSet) {
  const char* relative = "ONDREL_CORVEL_CONFIG must be an absolute directory";
  const char* unknown = "No user configuration directory";
  struct Case {
    const char* own;
    const char* user;
    const char* result;
  };
  // An empty own variable still counts as set, and as relative, so it fails. `D:cfg` names a drive
  // but no root, so it is relative too.
  const Case cases[] = {
      {"/mnt/stick/cfg/", "/home/a/.config", "/mnt/stick/cfg/"},
      {"cfg", "/home/a/.config", relative},
      {"", "/home/a/.config", relative},
      {R"(D:\portable\cfg)", nullptr, R"(D:\portable\cfg)"},
      {R"(D:cfg)", nullptr, relative},
      {nullptr, "/home/a/.config", "/home/a/.config/ondrel-corvel"},
      {nullptr, ".config", unknown},
      {nullptr, nullptr, unknown},
  };
  for (const Case& c : cases) {
    set_variable("ONDREL_CORVEL_CONFIG", c.own);
    set_variable("APPDATA", c.user);
    base::Result<std::string> found = resolve_config_dir();
    EXPECT_EQ(found ? *found : found.error().text, c.result);
  }
  unsetenv("ONDREL_CORVEL_CONFIG");
}

}  // namespace
}  // namespace corvel
