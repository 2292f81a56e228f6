// Stories of somebody who drags files over the terminal.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/sha256.h"
#include "corvel/backend/testing/scripted_session.h"
#include "corvel/terminal_view/testing/desk.h"
#include "headless/session/snapshot.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::Not;
using Phase = vantor::FileDragging::Phase;

// A place over the terminal's cells, in contrast to {2, 2} below, which is inside the window but
// over none.
constexpr vantor::Point over{100, 100};
// Made up of what Dragging sets up: two paths, the local connection and the space labelled "Work".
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

// The order of the bases matters: NewerBrain is built before Terminal and destroyed after it,
// which keeps the brain alive for the window's whole life.
struct Dragging : NewerBrain, Terminal {
  Dragging() {
    // Switches on bracketed paste, as a shell does at its prompt.
    pane.print("\x1b[?2004h");
    headless::DecodedSnapshot session;
    session.spaces.push_back(std::make_shared<headless::WorkspaceInfo>(
        headless::WorkspaceInfo{.workspace_id = "s1", .label = "Work", .cwd = "/home/me"}));
    session.tabs.push_back(std::make_shared<headless::TabInfo>(
        headless::TabInfo{.tab_id = "t1", .workspace_id = "s1"}));
    session.panes.push_back(std::make_shared<headless::PaneInfo>(
        headless::PaneInfo{.pane_id = "p1", .workspace_id = "s1", .tab_id = "t1"}));
    // A drop needs this snapshot: pane p1 belongs to space s1, whose folder /home/me is the
    // destination that the hint shows.
    worker.connected->session->store(
        std::make_shared<headless::DecodedSnapshot>(std::move(session)));
  }

  // Both the worker and the pane's glass have to be moved to the new connection. Tests that don't
  // call this keep a brain without the feature for taking files.
  void connect_to_newer_brain() {
    worker.connected->connection = newer.connect();
    pane.glass->set_stream(worker.connected->connection, 2);
  }
  void drag(Phase phase, vantor::Point place = over) {
    vantor::ExternalPaths files;
    // Only Enter carries the paths. Later phases come with none, so the window has to remember
    // them from the start of the drag.
    if (phase == Phase::Enter) files.paths = paths;
    desk.settle();
    desk.system->input(vantor::FileDragging{phase, place, files});
  }

  void drop_notes() {
    connect_to_newer_brain();
    paths = {desk.folder.path() + "/notes"};
    // The temporary stream closes at the end of the statement, so the four bytes are on disk
    // before the drag begins.
    std::ofstream(paths[0]) << "text";
    drag(Phase::Enter);
    drag(Phase::Drop);
    // Returns with the copy still being prepared, so each test can choose how it ends.
    EXPECT_THAT(desk.seen(), HasSubstr("Подготовка файлов…"));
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
  // Off the cells the hint disappears, and a drop there is refused with a reason instead of being
  // ignored.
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
  // The usual brain doesn't offer the feature, so the drop fails at once with this text.
  const std::string told = "Обновите mux на машине назначения для загрузки в Space";
  EXPECT_THAT(desk.seen(), HasSubstr(told));
  // The text stays for 30 seconds: it is still there after 29 and gone one second later.
  desk.platform->fake_dispatcher->advance(29s);
  EXPECT_THAT(desk.seen(), HasSubstr(told));
  desk.platform->fake_dispatcher->advance(1s);
  EXPECT_THAT(desk.seen(), Not(HasSubstr(told)));

  terminal.drag(Phase::Enter);
  terminal.drag(Phase::Drop);
  // A key takes the text away early. No copy was under way, so the line lacks nothing and the
  // letter is typed.
  desk.press("x");
  EXPECT_THAT(desk.seen(), Not(HasSubstr(told)));
  EXPECT_EQ(terminal.worker.asked(), "x");
}

TEST(Drop, WhoeverEndsACopyReadsThat) {
  // However the copy ends, the user must read both that it broke off and that input may be lost,
  // and the progress text must be gone.
  enum class End { LineBreaks, UserTypes, UserMovesCaret, UserLeaves, UserOpensList };
  for (End end : {End::LineBreaks, End::UserTypes, End::UserMovesCaret, End::UserLeaves,
                  End::UserOpensList}) {
    Dragging terminal;
    Desk& desk = terminal.desk;
    terminal.drop_notes();
    if (end == End::LineBreaks) {
      terminal.worker.connected->connection->mark_lost("the gateway was killed");
      // Marking the connection lost tells the window nothing by itself; this event makes it look
      // again.
      terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна"}});
    } else if (end == End::UserOpensList) {
      desk.click(desk.place_of("Локально"));
      desk.settle();
      // Opening the list already ended the copy. Escape only closes the list, since the hint isn't
      // shown while something is in front.
      desk.press("escape", platform::VK_ESCAPE);
    } else if (end != End::UserLeaves) {
      end == End::UserTypes ? desk.press("x") : desk.press("ctrl-e", 'E');
      EXPECT_EQ(terminal.worker.asked(), "") << "the line lacks the files";
    } else {
      desk.press("ctrl-tab", platform::VK_TAB);
    }
    EXPECT_THAT(desk.seen(), HasSubstr("Копирование прервано"));
    EXPECT_THAT(desk.seen(), HasSubstr("Последний ввод мог не дойти"));
    EXPECT_THAT(desk.seen(), Not(HasSubstr("Подготовка файлов…")));
  }
}

TEST(Drop, NoLineRunsWithoutTheFilesThatWereRefused) {
  Dragging terminal;
  Desk& desk = terminal.desk;
  desk.type("cat ");
  EXPECT_EQ(terminal.worker.asked(), "cat ");
  terminal.drop_notes();
  const uint64_t request = await_request(terminal.newer, "space.drop").id;
  // The brain refuses because of an existing file. The reply has to carry the id of the request
  // that it answers.
  send_control(terminal.newer,
               mux_proto::Response{
                   .id = request, .error = mux_proto::CtrlError{"exists", "notes already exists"}});
  const std::string told = "Файл уже существует. Перезапись запрещена";
  ASSERT_TRUE(sees_soon(desk, told));
  // Reads the screen before the clock moves on, because the notice has to be there right after
  // Enter. The extra second then separates this Enter from the next.
  auto enter = [&] {
    desk.press("enter", platform::VK_RETURN);
    const std::string told_now = desk.seen();
    desk.platform->fake_dispatcher->advance(1s);
    EXPECT_THAT(told_now, HasSubstr(told + ". Последний ввод мог не дойти"));
    return terminal.worker.asked();
  };
  // The line says "cat " without a path, and running it would not do what the user meant. Two
  // presses are held back, and the third goes through.
  EXPECT_EQ(enter(), "");
  EXPECT_EQ(enter(), "") << "the same Enter once more";
  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(terminal.worker.asked(), "\r") << "they have seen what stands there";
}

TEST(Drop, WhoeverHasGotTheirPathsTypesOnAtOnce) {
  Dragging terminal;
  Desk& desk = terminal.desk;
  terminal.drop_notes();
  ConnectedBrain& brain = *terminal.worker.connected;
  auto stream = std::make_shared<headless::PaneStream>("p1", brain.connection, brain.resend,
                                                       terminal.pane.glass);
  // The same number that connect_to_newer_brain() gave to the glass.
  stream->attach(2);
  brain.panes->add(stream);
  auto reply = [&](json::Value what) { answer(terminal.newer, "space.drop", std::move(what)); };
  // Three requests are answered in order: a ticket, the count of bytes written, and the finished
  // file. The size 4 and the hash belong to "text", which drop_notes() wrote.
  reply(json::Object{{"ticket", std::string(32, 'a')}});
  reply(json::Object{{"written", 4}});
  reply(
      json::Object{{"path", "/home/me/notes"}, {"size", 4}, {"sha256", base::sha256_hex("text")}});
  const uint64_t paste = terminal.newer.await<mux_proto::Text>().input_seq;
  // The paths count as pasted only once the pane acknowledges this very input number. After that
  // Enter is passed on at once, with no pause for lost input.
  stream->frame(mux_proto::InputAck{.input_seq = paste});
  ASSERT_TRUE(sees_soon(desk, "Загружено: 1. Пути вставлены"));
  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(terminal.worker.asked(), "\r");
}

TEST(Drop, EscapeEndsTheDragAndIsNotTyped) {
  Dragging terminal;
  terminal.drag(Phase::Enter);
  terminal.desk.press("escape");
  EXPECT_EQ(terminal.worker.asked(), "");
  EXPECT_THAT(terminal.desk.seen(), Not(HasSubstr(title)));
  // The drag ended with Escape, so a drop without a new Enter phase has no files to place and is
  // refused.
  terminal.drag(Phase::Drop);
  EXPECT_THAT(terminal.desk.seen(),
              HasSubstr("Нет доступного каталога Space или панель сменилась"));
  // The refusal was only a passing notice and left nothing under way, so this Escape goes to the
  // program as the byte 0x1b.
  terminal.desk.press("escape");
  EXPECT_EQ(terminal.worker.asked(), "\x1b");
}

}  // namespace
}  // namespace corvel
