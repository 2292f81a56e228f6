/*
 * Checks the pauses of two connections in one window, against a real file in a temporary folder
 * and the commands that reach each worker. The slots are filled by hand, without a window, so a
 * test can pass their rows straight to the calls. What was saved is read back from the file and
 * not from the object under test.
 */
#include "corvel/terminal_view/pauses.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/settings/paused_file.h"
#include "corvel/terminal_view/testing/desk.h"

namespace corvel {
namespace {

using enum SessionEvent::PauseResult;
using headless::FarSsh;
using headless::LocalMux;

/// Two connections: t1 with p1 and p2, and t2 with p3, on this machine; t1 with p1 far away.
class PausesTest : public ::testing::Test {
 protected:
  PausesTest() {
    connect(local, near, {{"p1", "t1"}, {"p2", "t1"}, {"p3", "t2"}});
    connect(far, other, {{"p1", "t1"}});
  }
  // Joins both ends by hand: the slot sends into the channel and the worker's `asked` reads from
  // it. All panes are put in the space "s", which matters where a whole space is paused.
  void connect(PaneSlot& slot, Worker& worker,
               std::vector<std::pair<std::string, std::string>> panes) {
    auto [commands, asked] = base::channel<FarCommand>(base::unbounded);
    slot.state = SlotState::Connected{worker.connected, std::move(commands)};
    worker.commands = std::move(asked);
    for (auto& [pane, tab] : panes) {
      slot.rows.push_back({.instance_uuid = worker.connected->instance_uuid(),
                           .pane_id = pane,
                           .space_id = "s",
                           .tab_id = tab});
    }
  }
  std::set<PausedTabKey> saved() const { return load_paused(folder.path())->tabs; }

  testing::TempFolder folder;
  Worker near, other;
  PaneSlots slots;
  PaneSlot& local = slots.ensure(LocalMux{}, "", true);
  PaneSlot& far = slots.ensure(FarSsh{"r"}, "", true);
  // Declared after `folder`, whose path it reads while it is made.
  Pauses pauses{folder.path()};
};

TEST_F(PausesTest, TheLastTabOfAllConnectionsCannotBePaused) {
  // The row of panes is p1, p2, p3 and the far p1. Pausing p1 pauses t1 and with it p2, so the
  // step ends at p3; pausing t2 then leaves the far p1 alone.
  Pauses::Toggled first = pauses.toggle(slots, local, local.rows[0]);
  EXPECT_EQ(first.result, Paused);
  EXPECT_EQ(first.next, (Pauses::Place{local.id, "p3"})) << "past the other pane of the tab";
  Pauses::Toggled second = pauses.toggle(slots, local, local.rows[2]);
  EXPECT_EQ(second.next, (Pauses::Place{far.id, "p1"}));
  EXPECT_EQ(pauses.count(slots), 2u);

  Pauses::Toggled last = pauses.toggle(slots, far, far.rows[0]);
  EXPECT_EQ(last.result, LastActiveTab);
  EXPECT_FALSE(last.next);
  EXPECT_FALSE(pauses.is_paused(far, far.rows[0]));
  // One back from the first pane wraps round to the last.
  EXPECT_EQ(pauses.step(slots, {local.id, "p1"}, -1), (Pauses::Place{far.id, "p1"}));
  EXPECT_FALSE(pauses.step(slots, {local.id, "gone"}, 1));

  // Toggled through p2 although t1 was paused through p1: the pause belongs to the tab.
  EXPECT_EQ(pauses.toggle(slots, local, local.rows[1]).result, Resumed);
  EXPECT_FALSE(pauses.is_paused(local, local.rows[0]));
  EXPECT_EQ(pauses.paused_in(local).tab_ids, std::set<std::string>{"t2"});
  EXPECT_EQ(saved().size(), 1u);
}

TEST_F(PausesTest, AStepLeadsOnFromAConnectionThatHasEnded) {
  near.connected->connection->mark_lost("the brain was killed");
  // Takes away the state and the rows, so the step has to start from a pane that is no longer
  // listed. The far p1 is then the one place left in both directions.
  local.reset();
  EXPECT_EQ(pauses.step(slots, {local.id, "p1"}, 1), (Pauses::Place{far.id, "p1"}));
  EXPECT_EQ(pauses.step(slots, {local.id, "p1"}, -1), (Pauses::Place{far.id, "p1"}));
}

TEST_F(PausesTest, WhatCannotBeSavedHoldsForThisRunAndIsSavedLater) {
  testing::write_file(folder / "paused-v1.json", "{broken");
  Pauses blind(folder.path());
  EXPECT_EQ(blind.toggle(slots, local, local.rows[0]).result, Paused);
  EXPECT_TRUE(blind.is_paused(local, local.rows[0]));
  // The failed save has left the broken file as it was.
  EXPECT_EQ(testing::read_file(folder / "paused-v1.json"), "{broken");

  std::filesystem::remove(folder / "paused-v1.json");
  // This change writes the earlier pause of t1 along with that of t2.
  EXPECT_EQ(blind.toggle(slots, local, local.rows[2]).result, Paused);
  EXPECT_EQ(saved().size(), 2u);
  EXPECT_TRUE(Pauses(folder.path()).is_paused(local, local.rows[0])) << "after a restart";
}

TEST_F(PausesTest, FollowTheBrain) {
  const std::string& uuid = near.connected->instance_uuid();
  EXPECT_TRUE(pauses.replace(local, {.instance_uuid = uuid, .space_ids = {"s"}, .tab_ids = {"x"}}));
  EXPECT_TRUE(pauses.reconcile(local)) << "there is no tab x";
  // The pause of the space "s" remains and covers t1 and t2.
  EXPECT_EQ(pauses.count(slots), 2u);
  EXPECT_TRUE(pauses.resume(local, local.rows[0]));
  EXPECT_TRUE(pauses.is_paused(local, local.rows[2])) << "the rest of the space";
  EXPECT_TRUE(pauses.resume_all(slots));
  EXPECT_FALSE(pauses.resume_all(slots));
  EXPECT_TRUE(saved().empty());
  // One command each for reconcile, resume and resume_all, and none for replace. The first looks
  // empty because the space is paused then and just tab names are shown here.
  EXPECT_EQ(near.asked(), "<paused ><paused t2><paused >") << "it knows what it told itself";
}

}  // namespace
}  // namespace corvel
