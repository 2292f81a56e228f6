// Stories of somebody who drags files over the terminal.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/terminal_view/testing/desk.h"
#include "headless/session/snapshot.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::Not;
using Phase = vantor::FileDragging::Phase;

constexpr vantor::Point over{100, 100};
constexpr char title[] = "Файлов: 2 · Локально · Space: Work";

struct Dragging : Terminal {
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

  void drag(Phase phase, vantor::Point place = over) {
    vantor::ExternalPaths files;
    if (phase == Phase::Enter) files.paths = {"/tmp/a", "/tmp/b"};
    desk.settle();
    desk.system->input(vantor::FileDragging{phase, place, files});
  }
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
