#include "corvel/wsl/registrations.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/os/registry.h"

namespace corvel {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class WslRegistry : public testing::Test {
 protected:
  ~WslRegistry() override { platform::clear_registry(); }

  static constexpr const char* root = R"(Software\Microsoft\Windows\CurrentVersion\Lxss)";
  static std::string id(char digit) {
    return fmt::format("{{{0}1234567-89AB-CDEF-0123-456789abcdef}}", digit);
  }
  static void set_default(std::string_view value) {
    platform::set_registry_text(platform::HKEY_CURRENT_USER, root, "DefaultDistribution", value);
  }
  static void add(const std::string& key, std::string_view name) {
    platform::set_registry_text(platform::HKEY_CURRENT_USER, fmt::format("{}\\{}", root, key),
                                "DistributionName", name);
  }
};

TEST_F(WslRegistry, ListsDistributionsByName) {
  add(id('1'), "ubuntu");
  add(id('2'), "Debian");
  add(id('3'), "Alpine");
  add("Backup", "Old");
  set_default(id('2'));
  WslCatalog catalog = read_wsl_registrations();
  EXPECT_THAT(catalog.registrations,
              ElementsAre(WslRegistration{"Alpine"}, WslRegistration{"Debian", true},
                          WslRegistration{"ubuntu"}));
  EXPECT_THAT(catalog.problems, IsEmpty());
  EXPECT_THAT(list_wsl_distributions(), ElementsAre("Alpine", "Debian", "ubuntu"));
}

TEST_F(WslRegistry, TellsWhatItCouldNotRead) {
  WslCatalog nothing = read_wsl_registrations();
  EXPECT_THAT(nothing.registrations, IsEmpty());
  ASSERT_EQ(nothing.problems.size(), 1u);
  EXPECT_TRUE(nothing.problems[0].starts_with(fmt::format("Cannot open HKCU\\{}: ", root)));

  auto set_raw = [](char digit, platform::DWORD type, std::string_view bytes) {
    platform::set_registry_value(platform::HKEY_CURRENT_USER,
                                 fmt::format("{}\\{}", root, id(digit)), "DistributionName", type,
                                 bytes);
  };
  set_default(id('f'));
  add(id('0'), "");
  add(id('5'), "Fine");
  set_raw('1', 4, "abcd");
  set_raw('2', platform::REG_SZ, "abc");
  set_raw('3', platform::REG_SZ, {"a\0\0\0\0\0", 6});
  set_raw('4', platform::REG_SZ, "\x3D\xD8");
  auto at = [](char digit) { return fmt::format("Lxss\\{}\\DistributionName", id(digit)); };
  WslCatalog catalog = read_wsl_registrations();
  EXPECT_THAT(catalog.registrations, ElementsAre(WslRegistration{"Fine"}));
  EXPECT_THAT(
      catalog.problems,
      ElementsAre(at('0') + " is empty", at('1') + ": expected REG_SZ",
                  at('2') + ": odd byte count in UTF-16 REG_SZ",
                  at('3') + ": embedded NUL in REG_SZ", at('4') + ": invalid UTF-16 in REG_SZ",
                  "Lxss: DefaultDistribution refers to missing registration " + id('f')));
  set_default(id('5').substr(1));
  EXPECT_EQ(read_wsl_registrations().problems.front(),
            "Lxss: DefaultDistribution is not a registration GUID");
}

}  // namespace
}  // namespace corvel
