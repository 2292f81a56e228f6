/*
 * Checks the program's path and locale, the filling of the environment and the registry store. The
 * first two tests change variables of the whole process, so they set or remove those they depend
 * on. The registry is shared by the process as well, and its fixture empties it after a test.
 */
#include "platform/os/program.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/os/environment.h"
#include "platform/os/path.h"
#include "platform/os/registry.h"

namespace platform {
namespace {

TEST(Program, KnowsItsFileAndTheUsersLocale) {
  const std::string program = program_path().value();
  EXPECT_EQ(file_name(program), "platform_os_test");
  struct Case {
    const char* variable;
    const char* locale;
  };
  const Case cases[] = {
      {"ru_RU.UTF-8", "ru-RU"}, {"de_AT@euro", "de-AT"}, {"C.UTF-8", "en-US"}, {"", "en-US"}};
  // What LC_ALL leaves open would be taken from these two, so the surroundings of the test must
  // not supply them.
  unsetenv("LC_MESSAGES");
  unsetenv("LANG");
  for (const Case& c : cases) {
    setenv("LC_ALL", c.variable, 1);
    EXPECT_EQ(user_locale(), c.locale) << c.variable;
  }
}

TEST(Environment, FillsWhatIsMissingOrNoFolderHere) {
  setenv("HOME", "/home/me", 1);
  setenv("XDG_CONFIG_HOME", "/settings", 1);
  // A Windows path is no folder here, so it is to be replaced, while the valid USERPROFILE below
  // is to stay.
  setenv("APPDATA", R"(C:\Users\me\AppData\Roaming)", 1);
  setenv("USERPROFILE", "/profile", 1);
  fill_environment();
  EXPECT_EQ(environment_variable("APPDATA"), "/settings");
  EXPECT_EQ(environment_variable("USERPROFILE"), "/profile");
  // A relative path doesn't count, so the folder is expected to come from HOME instead.
  setenv("XDG_CONFIG_HOME", "relative", 1);
  unsetenv("APPDATA");
  fill_environment();
  EXPECT_EQ(environment_variable("APPDATA"), "/home/me/.config");
}

class Registry : public testing::Test {
 protected:
  // The keys outlive a test, so what one enters would otherwise be found by the next.
  ~Registry() override { clear_registry(); }
};

TEST_F(Registry, GivesKeysInOrderAndValuesAsTheirBytes) {
  // Entered before {a} to show that the order comes from the names. Three bytes are no whole
  // number of UTF-16 units, and raw values may be that.
  set_registry_value(HKEY_CURRENT_USER, R"(Software\Lxss\{b})", "DistributionName", REG_SZ,
                     std::string("A\0\0", 3));
  set_registry_text(HKEY_CURRENT_USER, R"(Software\Lxss\{a})", "DistributionName", "Я😀");
  HKEY lxss = nullptr;
  ASSERT_EQ(RegOpenKeyExW(HKEY_CURRENT_USER, R"(Software\Lxss)", 0, KEY_ENUMERATE_SUB_KEYS, &lxss),
            ERROR_SUCCESS);

  std::string found;
  // Just enough for "{a}" and its final NUL.
  char name[4];
  DWORD size = sizeof name, index = 0;
  for (;
       RegEnumKeyExW(lxss, index, name, &size, nullptr, nullptr, nullptr, nullptr) == ERROR_SUCCESS;
       ++index) {
    found.append(name, size);
    // The call left the name's length, 3, in it. With that as the buffer's size, the next name
    // would not fit.
    size = sizeof name;
  }
  EXPECT_EQ(found, "{a}{b}");
  // One byte short: the name would fit, but not its NUL.
  size = 3;
  EXPECT_EQ(RegEnumKeyExW(lxss, 0, name, &size, nullptr, nullptr, nullptr, nullptr),
            ERROR_MORE_DATA);
  EXPECT_EQ(RegEnumKeyExW(lxss, 2, name, &size, nullptr, nullptr, nullptr, nullptr),
            ERROR_NO_MORE_ITEMS);

  HKEY first = nullptr;
  ASSERT_EQ(RegOpenKeyExW(lxss, "{a}", 0, KEY_QUERY_VALUE, &first), ERROR_SUCCESS);
  uint8_t bytes[8];
  DWORD type = 0;
  // Without a buffer, the size that went in doesn't matter; the value's size comes out.
  ASSERT_EQ(RegQueryValueExW(first, "DistributionName", nullptr, &type, nullptr, &size),
            ERROR_SUCCESS);
  EXPECT_EQ(type, REG_SZ);
  // Two bytes for the first letter, four for the surrogate pair of the emoji and two for the NUL.
  EXPECT_EQ(size, 8u);
  size = 7;
  // Fails for want of one byte but sets the size to 8, with which the next call succeeds.
  EXPECT_EQ(RegQueryValueExW(first, "DistributionName", nullptr, &type, bytes, &size),
            ERROR_MORE_DATA);
  ASSERT_EQ(RegQueryValueExW(first, "DistributionName", nullptr, &type, bytes, &size),
            ERROR_SUCCESS);
  // U+042F is 2F 04. U+1F600 is the pair D83D DE00, with the low byte of each unit first.
  EXPECT_EQ(std::string(bytes, bytes + 8), std::string("\x2F\x04\x3D\xD8\x00\xDE\0\0", 8));
  EXPECT_EQ(RegQueryValueExW(first, "", nullptr, &type, nullptr, &size), ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(RegOpenKeyExW(lxss, "{c}", 0, KEY_READ, &first), ERROR_FILE_NOT_FOUND);
}

}  // namespace
}  // namespace platform
