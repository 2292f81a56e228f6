// The way from the list into terminals and back, with a real brain behind it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/main_window/testing/visitor.h"
#include "corvel/servers/pool_file.h"
#include "corvel/servers/server_list_file.h"
#include "peers/gateway/gateway.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;

// Walking a directory consumes its iterator, so each call opens the folder anew. For
// `/proc/self/fd` the descriptor that does the reading is counted too, but equally in each sample,
// so it cancels out in a comparison.
size_t count(const char* folder) {
  std::filesystem::directory_iterator entries(folder);
  return static_cast<size_t>(std::distance(begin(entries), end(entries)));
}

TEST(Door, ManyTimesIntoATerminalAndBackLeaveNothing) {
  // The member initializers run whenever a `Left` is made, so `Left()` is a fresh measurement of
  // this process.
  struct Left {
    size_t threads = count("/proc/self/task");
    size_t files = count("/proc/self/fd");
  };
  Visitor visitor;
  std::optional<Left> first;
  constexpr int visits = 12;
  for (int i = 0; i < visits; ++i) {
    ASSERT_TRUE(visitor.sees("Локально")) << visitor.scene;
    visitor.shown.type("enter");
    ASSERT_TRUE(visitor.open_terminal()) << visitor.scene;
    EXPECT_THAT(visitor.shown.system->title, HasSubstr("Локально"));
    ASSERT_TRUE(visitor.leave_terminal()) << visitor.scene;
    EXPECT_EQ(visitor.shown.system->title, "Серверы — ondrel Corvel");
    // The baseline is taken after the second visit, so ten more follow. Something left behind by
    // each of them would add 10, well over the 6 that `late` allows.
    if (i == 1) first = Left();  // threads that stay for good have begun
  }
  // Some more may begin late, but less than one with each visit.
  const size_t late = visits / 2;
  Left last;
  // Threads and descriptors may go away a little after the list is back on the screen. This
  // measures again every 10 ms, for about ten seconds at the longest, and stops as soon as both
  // numbers are within bounds.
  for (int i = 0;
       i < 1000 && (last.threads > first->threads + late || last.files > first->files + late);
       ++i) {
    std::this_thread::sleep_for(10ms);
    last = Left();
  }
  EXPECT_LE(last.threads, first->threads + late);
  EXPECT_LE(last.files, first->files + late);
}

// Closes a terminal through the palette's menu, once for each folder name. Each round ends in a
// new terminal, which the next round needs to enter its command.
TEST(Door, ATerminalIsClosedWhateverItIsCalled) {
  Visitor visitor;
  ASSERT_TRUE(visitor.sees("Локально")) << visitor.scene;
  visitor.shown.type("enter");
  ASSERT_TRUE(visitor.open_terminal()) << visitor.scene;
  struct Case {
    const char* command;
    const char* title;
  };
  // In the second case the shell turns `\317` into the single byte 0xCF, and the glob completes
  // the folder's name. The title is expected to show U+FFFD where that name is not valid UTF-8.
  const Case cases[] = {
      {"cd 'Мои проекты'", "~/Мои проекты"},
      {"cd $'\\317'*", "~/\uFFFD"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.command);
    visitor.enter(c.command);
    // The title changes only after the shell has run the command, so it is waited for and not
    // compared at once.
    ASSERT_TRUE(visitor.wait_until([&] { return visitor.shown.system->title.contains(c.title); }))
        << visitor.shown.system->title;
    visitor.open_palette();
    ASSERT_TRUE(visitor.click_on("⋯") && visitor.click_on("Закрыть…")) << visitor.scene;
    // The line break in the text ties the match to the end of a line in the scene, so a longer
    // label that begins the same way is not clicked.
    ASSERT_TRUE(visitor.click_on("Завершить Space\n")) << visitor.scene;
    ASSERT_TRUE(visitor.sees("Группа закрыта")) << visitor.scene;
    visitor.shown.type("enter");
    ASSERT_TRUE(visitor.sees(" >")) << "a new one: " << visitor.scene;
  }
}

// Follows one server through its whole life in the list: refused, admitted, renamed, given back
// its address, and finally unreachable. Each step builds on the state that the one before it left
// in the config folder.
TEST(Door, AServerThatInvitedUsIsInTheListFromThenOn) {
  Visitor visitor;
  auto server =
      gateway::Gateway::start({.folder = visitor.home / "gateway", .instance = Visitor::instance})
          .value();
  // A failed ASSERT in here leaves only the lambda; the test itself goes on after the call.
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
  // A refusal must leave no entry, which is why the list is expected to be empty still, once the
  // message has been left.
  ASSERT_TRUE(server->answer(gateway::Answer::Refuse, 10s));
  ASSERT_TRUE(visitor.leave()) << visitor.scene;
  EXPECT_THAT(visitor.scene, HasSubstr("Сохранённых серверов пока нет"));

  accept_invitation();
  ASSERT_TRUE(server->answer(gateway::Answer::Allow, 10s));
  ASSERT_TRUE(visitor.open_terminal()) << visitor.scene;
  EXPECT_THAT(visitor.shown.system->title, HasSubstr(address + " · "));
  // The list is read from its file, not from the window, so this also shows that the admitted
  // server was saved. The key for the renaming is made from the id found there.
  const std::string key = wss_name_key(read_server_list(visitor.config)->at(0).id);
  ASSERT_TRUE(rename_connection(visitor.config, key, {}, "Дом"));
  EXPECT_TRUE(visitor.sees("Дом")) << visitor.scene;
  EXPECT_THAT(visitor.shown.system->title, HasSubstr("Дом · "));
  // An empty new name is expected to bring the address back as the label.
  ASSERT_TRUE(rename_connection(visitor.config, key, "Дом", ""));
  EXPECT_TRUE(visitor.sees(address)) << visitor.scene;
  ASSERT_TRUE(visitor.leave_terminal()) << visitor.scene;
  EXPECT_THAT(visitor.scene, HasSubstr(address));
  // Two invitations and two renamings concern the same server, so there must be one entry and no
  // duplicate.
  EXPECT_EQ(read_server_list(visitor.config)->size(), 1u);

  // The gateway goes away, but its entry stays: from here on the list has a server that cannot be
  // reached.
  server.reset();
  visitor.shown.type("enter");
  ASSERT_TRUE(visitor.sees("Новый терминал · Enter")) << "the gateway is down: " << visitor.scene;
  visitor.shown.pass(1s);
  visitor.shown.type("enter");
  EXPECT_TRUE(visitor.sees("Новый терминал · Enter")) << "it is wanted there: " << visitor.scene;
  EXPECT_THAT(visitor.scene, HasSubstr(address));
  EXPECT_TRUE(visitor.leave()) << visitor.scene;
}

/// Somebody in a terminal of a gateway that leads on to another machine, "Office".
struct DoorToMachines : ::testing::Test {
  // The members below are complete before this body runs, so the gateway can already be asked for
  // an invitation. The checks are EXPECT because ASSERT cannot return from a constructor; after a
  // failure here the test body still runs.
  DoorToMachines() {
    visitor.shown.platform->clipboard =
        vantor::ClipboardItem::from_text(gateway->invite(gateway::Invitation::Shared).value());
    visitor.shown.system->input(vantor::KeyRelease{.keystroke = {.key = "v"}});
    visitor.shown.type("ctrl-v");
    EXPECT_TRUE(visitor.sees("Проверьте сервер")) << visitor.scene;
    visitor.shown.type("enter");
    EXPECT_TRUE(visitor.sees("Ожидание допуска на сервере…")) << visitor.scene;
    EXPECT_TRUE(gateway->answer(gateway::Answer::Allow, 10s));
    EXPECT_TRUE(visitor.open_terminal()) << visitor.scene;
    // This output marks the terminal, so that the tests can tell when they are back in it.
    visitor.enter("echo first-terminal");
    EXPECT_TRUE(visitor.sees("first-terminal")) << visitor.scene;
  }

  /// Chooses a machine from the palette's list, by its row.
  void choose_machine(int row) {
    ASSERT_TRUE(visitor.sees("▾")) << visitor.scene;
    // The chooser is five stops backwards from where the focus is when the palette opens. A new
    // control between the two changes this number, here and in the test of the pool.
    for (int i = 0; i < 5; ++i) visitor.shown.type("shift-tab");
    visitor.shown.type("enter");
    // One step down reaches the first row, so row 0 takes one step and row 1, which is Office,
    // takes two.
    for (int i = 0; i <= row; ++i) visitor.shown.type("down");
    visitor.shown.type("enter");
  }

  // The order of these members matters. The gateway's folder lies in the visitor's home, so the
  // visitor comes first; in destruction the gateway goes first, then the office brain, then the
  // visitor.
  Visitor visitor;
  std::unique_ptr<gateway::RunningBrain> office = std::make_unique<gateway::RunningBrain>("office");
  std::unique_ptr<gateway::Gateway> gateway =
      gateway::Gateway::start({.folder = visitor.home / "gateway",
                               .instance = Visitor::instance,
                               .machines = {{.name = "Office", .instance = "office"}}})
          .value();
};

// Looking at a machine without opening a terminal there must not cost the user the one he has.
// Only the second choice, which does open one, moves the window to Office, and Escape then leads
// back to Office.
TEST_F(DoorToMachines, TheFirstTerminalWaitsUntilTheUserHasOneThere) {
  visitor.open_palette();
  choose_machine(1);
  ASSERT_TRUE(visitor.sees("Машина: Office · office")) << visitor.scene;
  EXPECT_THAT(visitor.scene, HasSubstr("На сервере пока нет сессий."));
  EXPECT_EQ(visitor.shown.system->title, "Настройки · Office — ondrel Corvel");
  visitor.shown.type("escape");
  ASSERT_TRUE(visitor.sees("Машина: Headless · локально")) << visitor.scene;
  visitor.shown.type("escape");
  ASSERT_TRUE(visitor.sees("first-terminal")) << visitor.scene;
  visitor.enter("echo still-here");
  // The numbers are the place of the text in the scene. This output has the earlier command and
  // its output above it, so it is expected 40 lower than the first output in Office, at 92 and not
  // 52. That shows that the old screen was kept.
  ASSERT_TRUE(visitor.sees("text 18,92 still-here")) << visitor.scene;

  visitor.open_palette();
  choose_machine(1);
  ASSERT_TRUE(visitor.open_terminal()) << visitor.scene;
  EXPECT_THAT(visitor.shown.system->title, HasSubstr("Office · "));
  visitor.enter("echo office");
  ASSERT_TRUE(visitor.sees("text 18,52 office")) << visitor.scene;
  visitor.open_palette();
  choose_machine(0);
  ASSERT_TRUE(visitor.sees("Машина: Headless · локально")) << visitor.scene;
  visitor.shown.type("escape");
  EXPECT_TRUE(visitor.sees("Машина: Office · office")) << visitor.scene;
}

// The brain ends while the gateway still names the machine, so the row can be chosen and the
// failure shows only afterwards. The first terminal must survive that.
TEST_F(DoorToMachines, OneWithoutItsBrainSaysSo) {
  office.reset();
  visitor.open_palette();
  choose_machine(1);
  EXPECT_TRUE(visitor.sees("Машина недоступна или её маршрут изменился.")) << visitor.scene;
  visitor.shown.type("escape");
  EXPECT_TRUE(visitor.sees("first-terminal")) << visitor.scene;
}

TEST_F(DoorToMachines, OneOfThePoolIsThereBesideTheServer) {
  visitor.open_palette();
  ASSERT_TRUE(visitor.sees("▾")) << visitor.scene;
  // These are the steps of `choose_machine` without the choice, because the list has to stay open
  // for the click on its pool entry.
  for (int i = 0; i < 5; ++i) visitor.shown.type("shift-tab");
  visitor.shown.type("enter");
  ASSERT_TRUE(visitor.sees("В пуле")) << visitor.scene;
  EXPECT_TRUE(visitor.click_on("В пуле"));
  EXPECT_TRUE(visitor.sees("✓ В пуле")) << visitor.scene;
  visitor.shown.type("escape");
  EXPECT_TRUE(visitor.sees("панели: 0")) << visitor.scene;
  EXPECT_THAT(visitor.scene, HasSubstr(" Office")) << "the next start has it, too";
  // Read from the file, as that is what a next start would go by.
  EXPECT_EQ(read_pool_file(visitor.config)->entries.back().label, "Office");
}

}  // namespace
}  // namespace corvel
