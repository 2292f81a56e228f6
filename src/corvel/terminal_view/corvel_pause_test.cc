// Stories of somebody who pauses tabs.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/settings/paused_file.h"
#include "corvel/terminal_view/testing/desk.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using enum SessionEvent::PauseResult;
using ::testing::HasSubstr;
using ::testing::Not;

/// The panes have no tabs of their own, so that each stands for one.
class PausingTabs : public ::testing::Test {
 protected:
  // Tells the window of the given panes, all under the instance "u", and settles the desk so that
  // the snapshot has been taken in before the test goes on.
  void tell_panes(const std::vector<std::string>& ids) {
    SessionEvent::SessionSnapshot snapshot{.instance_uuid = "u"};
    for (const std::string& id : ids)
      snapshot.panes.push_back({.instance_uuid = "u", .pane_id = id});
    worker.session.send({std::move(snapshot)});
    desk.settle();
  }
  // Plays the worker's answer to a pause. With a request number it answers that request; without
  // one it replaces the set of paused tabs but leaves the waiting input alone, since `apply`
  // returns before it touches that.
  void answer(SessionEvent::PauseResult result, std::optional<uint64_t> request,
              std::set<std::string> tabs) {
    worker.session.send({SessionEvent::PauseToggled{
        .result = result, .request = request, .instance_uuid = "u", .tab_ids = std::move(tabs)}});
  }
  void press_pause() {
    // The key is released too, so that a second call is a new press and not a held key.
    desk.press("ctrl-shift-ы", 'S');  // the key of a Russian layout
    desk.release("ы", 'S');
  }
  // Reads the file on disk, so the tests see what would survive the window and not what the view
  // remembers.
  std::set<PausedTabKey> saved() const { return load_paused(desk.folder.path())->tabs; }

  /// Outlives the window, which may be connected to it.
  Worker next_worker;
  Terminal terminal;
  Worker& worker = terminal.worker;
  Desk& desk = terminal.desk;
};

// The pause is request 1 and stays under way until the next pane arrives, because `Paused` neither
// replays nor drops what was typed. So "a" waits for p2.
TEST_F(PausingTabs, APauseLeadsOnToTheNextTabAndTypingBringsTheTabBack) {
  tell_panes({"p1", "p2"});
  press_pause();
  press_pause();  // the first one is under way
  desk.press("a");
  EXPECT_EQ(worker.asked(), "<pause 1>");
  answer(Paused, 1, {"p1"});
  EXPECT_THAT(desk.seen(), HasSubstr("Вкладка на паузе"));
  EXPECT_EQ(worker.asked(), "") << "what was typed is for the next pane";
  Pane next(worker, "p2", "% ");
  next.epoch = 2;
  // The pane comes under number 1, the number of the pause itself: no second request is made for
  // it.
  next.open(1);
  desk.settle();
  EXPECT_EQ(worker.asked(), "a");
  EXPECT_EQ(saved(), (std::set<PausedTabKey>{{"local", "u", "p1"}}));
  // Notices go by the clock, while the count of paused tabs stays.
  desk.platform->fake_dispatcher->advance(2s);
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Вкладка на паузе")));
  EXPECT_THAT(desk.seen(), HasSubstr("Возобновить · 1"));

  // Somebody goes back there, and types.
  desk.press("ctrl-tab", platform::VK_TAB);
  terminal.pane.epoch = 3;
  terminal.pane.open(2);
  EXPECT_THAT(desk.seen(), HasSubstr("ПАУЗА"));
  // `asked` hands over what was recorded and forgets it, so this clears the request for the pane
  // before typing is looked at.
  worker.asked();
  desk.press("b");
  // Resuming comes ahead of the letter: the worker first gets a set of paused tabs that is now
  // empty, then "b".
  EXPECT_EQ(worker.asked(), "<paused >b");
  EXPECT_THAT(desk.seen(), HasSubstr("Вкладка возобновлена"));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("ПАУЗА")));
  EXPECT_TRUE(saved().empty());
}

// An answer other than `Paused` or `Resumed` brings no pane, so the choice is given up along with
// the "a" that was queued for it.
TEST_F(PausingTabs, EveryOtherAnswerEndsTheRequest) {
  press_pause();
  desk.press("a");
  answer(LastActiveTab, 1, {});
  EXPECT_THAT(desk.seen(), HasSubstr("Нельзя поставить последнюю активную вкладку на паузу"));
  EXPECT_EQ(worker.asked(), "<pause 1>") << "that was for the next pane";
  // Moves the clock by a second. After the first such step a press still asks for nothing; after
  // the second it goes out as request 2.
  auto look = [&] { desk.platform->fake_dispatcher->advance(1s); };
  look();
  press_pause();
  EXPECT_EQ(worker.asked(), "") << "in the middle of what was for the next pane";
  look();
  press_pause();
  answer(None, 2, {});
  desk.settle();
  look();
  press_pause();
  EXPECT_EQ(worker.asked(), "<pause 2><pause 3>");

  // The next pane can't be shown.
  answer(Paused, 3, {});
  // `Paused` left request 3 waiting for a pane. The failure carries the same number and ends it,
  // so that the pause after Escape can go out as request 4.
  worker.session.send({SessionEvent::PaneFailed{"gone", 3}});
  EXPECT_THAT(desk.seen(), HasSubstr("gone"));
  desk.platform->fake_dispatcher->advance(1s);
  desk.press("escape", platform::VK_ESCAPE);
  press_pause();
  EXPECT_EQ(worker.asked(), "<pause 4>");
}

TEST_F(PausingTabs, ALostAnswerBlocksNothing) {
  press_pause();
  worker.connected->connection->mark_lost("the brain was killed");
  worker.events.send({WorkerEvent::Failed{"потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("потеряна"));

  Terminal again;
  again.desk.press("ctrl-tab", platform::VK_TAB);
  again.desk.press("ctrl-shift-s", 'S');
  // The pause was pressed while the jump was under way, so it isn't sent yet. It goes out as
  // request 2 once the pane has opened under request 1.
  EXPECT_EQ(again.worker.asked(), "<jump 0>");
  Pane next(again.worker, "p2", "% ");
  next.epoch = 2;
  next.open(1);
  again.desk.settle();
  EXPECT_EQ(again.worker.asked(), "<pause 2>") << "it is for the pane that came";
}

TEST_F(PausingTabs, TheNextConnectionHearsOfThem) {
  tell_panes({"p1", "p2", "p3"});
  // Nobody here asked for this answer, so it has no number; it just sets p2 and p3 as paused.
  answer(None, {}, {"p2", "p3"});
  desk.settle();
  worker.asked();
  Worker& next = next_worker;
  // The second worker reports through the channel the window already listens to, which makes it
  // the window's next connection.
  next.events = worker.events;
  next.attach();
  desk.settle();
  // `follow_session` sends the paused tabs first and asks for a refresh after them, hence only the
  // beginning is compared.
  EXPECT_THAT(next.asked(), ::testing::StartsWith("<paused p2 p3>"));

  // One of them has been closed meanwhile.
  next.session.send({SessionEvent::SessionSnapshot{
      .instance_uuid = "u", .panes = {{.instance_uuid = "u", .pane_id = "p2"}}}});
  desk.settle();
  // p3 is missing from the new snapshot, so its pause is forgotten. The worker is told the smaller
  // set, and the file follows.
  EXPECT_EQ(next.asked(), "<paused p2>");
  EXPECT_EQ(saved(), (std::set<PausedTabKey>{{"local", "u", "p2"}}));
}

}  // namespace
}  // namespace corvel
