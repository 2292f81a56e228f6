// Stories of somebody who drags files over the terminal.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "corvel/terminal_view/testing/desk.h"
#include "headless/session/snapshot.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::Not;
using Phase = vantor::FileDragging::Phase;

constexpr vantor::Point over{100, 100};
constexpr char title[] = "Файлов: 2 · Локально · Space: Work";

/// A brain that is new enough to take files. It outlives the window, which is connected to it.
struct NewerBrain {
  NewerBrain() {
    mux_proto::ServerHello hello = headless::ScriptedBrain::usual_hello();
    hello.features.emplace_back(mux_proto::features::space_drop);
    hello.machine.os = "linux";
    newer.say_hello(hello);
  }
  headless::ScriptedBrain newer;
};

struct Dragging : NewerBrain, Terminal {
  Dragging() {
    pane.print("\x1b[?2004h");
    headless::DecodedSnapshot session;
    session.spaces.push_back(std::make_shared<headless::WorkspaceInfo>(
        headless::WorkspaceInfo{.workspace_id = "s1", .label = "Work", .cwd = "/home/me"}));
    session.tabs.push_back(std::make_shared<headless::TabInfo>(
        headless::TabInfo{.tab_id = "t1", .workspace_id = "s1"}));
    session.panes.push_back(std::make_shared<headless::PaneInfo>(
        headless::PaneInfo{.pane_id = "p1", .workspace_id = "s1", .tab_id = "t1"}));
    worker.connected->session->store(
        std::make_shared<headless::DecodedSnapshot>(std::move(session)));
  }

  void connect_to_newer_brain() {
    worker.connected->connection = newer.connect();
    pane.glass->set_stream(worker.connected->connection, 2);
  }
  void drag(Phase phase, vantor::Point place = over) {
    vantor::ExternalPaths files;
    if (phase == Phase::Enter) files.paths = paths;
    desk.settle();
    desk.system->input(vantor::FileDragging{phase, place, files});
  }

  std::vector<std::string> paths = {"/tmp/a", "/tmp/b"};
};

TEST(Drop, TheUserSeesWhereFilesWouldGo) {
  Dragging terminal;
  Desk& desk = terminal.desk;
  desk.system->set_active(false);  // the file manager is in front
  terminal.drag(Phase::Enter);
  terminal.drag(Phase::Over);
  EXPECT_THAT(desk.seen(), HasSubstr(title));
  EXPECT_THAT(desk.seen(), HasSubstr("/home/me"));
  terminal.drag(Phase::Leave);
  EXPECT_THAT(desk.seen(), Not(HasSubstr(title)));

  terminal.drag(Phase::Enter);
  terminal.drag(Phase::Over, {2, 2});
  EXPECT_THAT(desk.seen(), Not(HasSubstr(title)));
  terminal.drag(Phase::Drop, {2, 2});
  EXPECT_THAT(desk.seen(), HasSubstr("Нет доступного каталога Space или панель сменилась"));
}

TEST(Drop, ItsEndIsReadForAWhile) {
  Dragging terminal;
  Desk& desk = terminal.desk;
  terminal.drag(Phase::Enter);
  terminal.drag(Phase::Drop);
  const std::string told = "Обновите mux на машине назначения для загрузки в Space";
  EXPECT_THAT(desk.seen(), HasSubstr(told));
  desk.platform->fake_dispatcher->advance(29s);
  EXPECT_THAT(desk.seen(), HasSubstr(told));
  desk.platform->fake_dispatcher->advance(1s);
  EXPECT_THAT(desk.seen(), Not(HasSubstr(told)));

  terminal.drag(Phase::Enter);
  terminal.drag(Phase::Drop);
  desk.press("x");
  EXPECT_THAT(desk.seen(), Not(HasSubstr(told)));
  EXPECT_EQ(terminal.worker.asked(), "x");
}

TEST(Drop, WhoeverEndsACopyReadsThat) {
  enum class End { LineBreaks, UserTypes, UserMovesCaret, UserLeaves };
  for (End end : {End::LineBreaks, End::UserTypes, End::UserMovesCaret, End::UserLeaves}) {
    Dragging terminal;
    Desk& desk = terminal.desk;
    terminal.connect_to_newer_brain();
    terminal.paths = {desk.folder.path() + "/notes"};
    std::ofstream(terminal.paths[0]) << "text";
    terminal.drag(Phase::Enter);
    terminal.drag(Phase::Drop);
    EXPECT_THAT(desk.seen(), HasSubstr("Подготовка файлов…"));
    if (end == End::LineBreaks) {
      terminal.worker.connected->connection->mark_lost("the gateway was killed");
      terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна"}});
    } else if (end != End::UserLeaves) {
      end == End::UserTypes ? desk.press("x") : desk.press("ctrl-e", 'E');
      EXPECT_EQ(terminal.worker.asked(), "") << "the line lacks the files";
    } else {
      desk.press("ctrl-tab", platform::VK_TAB);
    }
    EXPECT_THAT(desk.seen(), HasSubstr("Копирование прервано"));
    EXPECT_THAT(desk.seen(), Not(HasSubstr("Подготовка файлов…")));
  }
}

TEST(Drop, EscapeEndsTheDragAndIsNotTyped) {
  Dragging terminal;
  terminal.drag(Phase::Enter);
  terminal.desk.press("escape");
  EXPECT_EQ(terminal.worker.asked(), "");
  EXPECT_THAT(terminal.desk.seen(), Not(HasSubstr(title)));
  terminal.drag(Phase::Drop);
  EXPECT_THAT(terminal.desk.seen(),
              HasSubstr("Нет доступного каталога Space или панель сменилась"));
  terminal.desk.press("escape");
  EXPECT_EQ(terminal.worker.asked(), "\x1b");
}

}  // namespace
}  // namespace corvel
