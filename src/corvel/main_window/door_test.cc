// The way from the list into terminals and back, with a real brain behind it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/main_window/testing/visitor.h"
#include "corvel/servers/server_list.h"
#include "peers/gateway/gateway.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

size_t count(const char* folder) {
  std::filesystem::directory_iterator entries(folder);
  return static_cast<size_t>(std::distance(begin(entries), end(entries)));
}

TEST(Door, ManyTimesIntoATerminalAndBackLeaveNothing) {
  struct Left {
    size_t threads = count("/proc/self/task");
    size_t files = count("/proc/self/fd");
  };
  Visitor visitor;
  std::optional<Left> first;
  for (int i = 0; i < 12; ++i) {
    ASSERT_TRUE(visitor.sees("Локально")) << visitor.scene;
    visitor.shown.type("enter");
    ASSERT_TRUE(visitor.open_terminal()) << visitor.scene;
    EXPECT_THAT(visitor.shown.system->title, HasSubstr("Локально"));
    ASSERT_TRUE(visitor.leave_terminal()) << visitor.scene;
    EXPECT_EQ(visitor.shown.system->title, "Серверы — ondrel Corvel");
    if (i == 1) first = Left();  // threads that stay for good have begun
  }
  Left last;
  for (int i = 0; i < 1000 && (last.threads > first->threads || last.files > first->files); ++i) {
    std::this_thread::sleep_for(10ms);
    last = Left();
  }
  EXPECT_LE(last.threads, first->threads);
  EXPECT_LE(last.files, first->files);
}

TEST(Door, AServerThatInvitedUsIsInTheListFromThenOn) {
  Visitor visitor;
  auto server =
      gateway::Gateway::start({.folder = visitor.home / "gateway", .instance = Visitor::instance})
          .value();
  auto accept_invitation = [&] {
    std::string reply = server->invite(gateway::Invitation::Shared).value();
    visitor.shown.platform->clipboard = vantor::ClipboardItem::from_text(reply);
    visitor.shown.system->input(vantor::KeyRelease{.keystroke = {.key = "v"}});
    visitor.shown.type("ctrl-v");
    ASSERT_TRUE(visitor.sees("Проверьте сервер")) << visitor.scene;
    visitor.shown.type("enter");
    ASSERT_TRUE(visitor.sees("Ожидание допуска на сервере…")) << visitor.scene;
  };
  const std::string address = server->address().text();
  accept_invitation();
  ASSERT_TRUE(server->answer(gateway::Answer::Refuse, 10s));
  ASSERT_TRUE(visitor.leave()) << visitor.scene;
  EXPECT_THAT(visitor.scene, HasSubstr("Сохранённых серверов пока нет"));

  accept_invitation();
  ASSERT_TRUE(server->answer(gateway::Answer::Allow, 10s));
  ASSERT_TRUE(visitor.open_terminal()) << visitor.scene;
  EXPECT_THAT(visitor.shown.system->title, HasSubstr(address + " · "));
  const std::string key = wss_name_key(read_server_list(visitor.config)->at(0).id);
  ASSERT_TRUE(rename_connection(visitor.config, key, {}, "Дом"));
  EXPECT_TRUE(visitor.sees("Дом")) << visitor.scene;
  EXPECT_THAT(visitor.shown.system->title, HasSubstr("Дом · "));
  ASSERT_TRUE(rename_connection(visitor.config, key, "Дом", ""));
  EXPECT_TRUE(visitor.sees(address)) << visitor.scene;
  ASSERT_TRUE(visitor.leave_terminal()) << visitor.scene;
  EXPECT_THAT(visitor.scene, HasSubstr(address));
  EXPECT_EQ(read_server_list(visitor.config)->size(), 1u);

  server.reset();
  visitor.shown.type("enter");
  EXPECT_TRUE(visitor.leave()) << "the gateway is down, which is said: " << visitor.scene;
}

}  // namespace
}  // namespace corvel
