#include "corvel/server_settings/servers_page.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvel {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

std::vector<std::string> labels(const ManagePage& page) {
  std::vector<std::string> labels;
  for (const PageAction& action : page.actions) labels.push_back(action.label);
  return labels;
}

TEST(ServersPage, BeginsWithTheServerWhoseTerminalIsOpen) {
  ManagedServers servers{.profiles = {{{"a", "me@a", "main", {}},
                                       {"b", "me@b", "main", "ABCDEF"},
                                       {"c", "me@c", "main", "012345"}}},
                         .names = {{"ssh:c", "Дом"}},
                         .current_key = "ssh:c"};
  EXPECT_THAT(
      labels(servers_page(servers)),
      ElementsAre("Дом (me@c) · Текущий сервер · Сопряжено · Открыть управление",
                  "me@a · Без пары · Открыть управление", "me@a · Подключить эту Corvel",
                  "me@b · Сопряжено · Открыть управление", "Добавить профиль SSH владельца"));
  servers.current_key = "ssh:C";
  servers.current_fingerprint = "abcdef";
  EXPECT_THAT(labels(servers_page(servers)).at(0), HasSubstr("me@b · Текущий сервер"));
}

TEST(ServersPage, OffersNothingWhereNothingCanBeRead) {
  const ManagePage page = servers_page({.listed = {{"Дом", "ssh", true, true}}});
  EXPECT_THAT(labels(page), ElementsAre());
  EXPECT_EQ(page.lines.at(2).text, "• Дом — ssh · ✓ В пуле · активный");
  EXPECT_THAT(page.extras.status->text, HasSubstr("Каталог SSH недоступен."));
}

}  // namespace
}  // namespace corvel
