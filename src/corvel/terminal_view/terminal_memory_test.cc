/*
 * Checks which terminal the memory believes, what it leaves on disk for the next start and which
 * way back it offers. A null profile serves where the disk doesn't matter; the others use a real
 * profile in a temporary folder. Connections are broken and replaced by hand, so that each state
 * of a slot can be tried in turn.
 */
#include "corvel/terminal_view/terminal_memory.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "corvel/terminal_view/testing/desk.h"

namespace corvel {
namespace {

using headless::LocalMux;

ActivePaneKey key(std::string pane) {
  return {1, {"local", "u", std::move(pane)}};
}

// Saving happens on the writer, so the file is read only after its queue has been worked off.
// Throws if nothing was stored, which fails the test.
headless::LastActive remembered(ProfileState& profile) {
  profile.writer.wait();
  return profile.last_active.load<headless::LastActive>().value().value().value;
}

TEST(TerminalMemory, BelievesARestoredTerminalOnceItWasPainted) {
  Worker worker;
  TerminalMemory memory(nullptr);
  // The worker has no such pane: the right brain alone isn't enough.
  memory.await(worker.binding("gone"));
  EXPECT_FALSE(memory.is_awaited(*worker.connected));
  memory.await(worker.binding("p1"));
  EXPECT_TRUE(memory.is_awaited(*worker.connected));

  const std::vector<PoolEntry> pool{{LocalMux{}, ""}};
  // Neither the wrong pane nor the right one with an empty pool ends the waiting, so the true one
  // can still be accepted afterwards.
  EXPECT_FALSE(memory.note_painted({key("p2"), worker.binding("p2")}, pool));
  EXPECT_FALSE(memory.note_painted({key("p1"), worker.binding("p1")}, {})) << "forgotten";
  EXPECT_TRUE(memory.is_awaiting());
  EXPECT_TRUE(memory.note_painted({key("p1"), worker.binding("p1")}, pool));
  EXPECT_FALSE(memory.is_awaiting());
  EXPECT_FALSE(memory.has_to_hear_of(key("p1")));
  EXPECT_TRUE(memory.has_to_hear_of(key("p2")));

  ResumeBinding before = worker.binding("p1");
  // A binding saved before it was pinned still has to match the pinned one that is painted.
  before.pinned = false;
  memory.await(before);
  EXPECT_TRUE(memory.note_painted({key("p1"), worker.binding("p1")}, pool))
      << "the pool has taken it in since then";
}

TEST(TerminalMemory, TheNextStartOpensWhatWasShownLast) {
  testing::TempFolder folder;
  std::shared_ptr<ProfileState> profile = take_start_locks(folder.path());
  Worker worker;
  TerminalMemory memory(profile);
  // The pool may be empty here: it is looked at only while a terminal is awaited.
  for (std::string pane : {"p1", "p2", "p3"})
    EXPECT_TRUE(memory.note_painted({key(pane), worker.binding(pane)}, {}));
  EXPECT_EQ(remembered(*profile), headless::LastActive(worker.binding("p3")));

  EXPECT_TRUE(*memory.save_servers_list().recv());
  EXPECT_EQ(remembered(*profile), headless::LastActive(headless::ServersList()));
  // A folder in the place of the file makes both the comparison with what is saved and the writing
  // fail. Without removing the file first, the same value would be found there and the answer
  // would be true.
  std::filesystem::remove(last_active_path(folder.path()));
  std::filesystem::create_directory(last_active_path(folder.path()));
  EXPECT_FALSE(*memory.save_servers_list().recv());
}

TEST(TerminalMemory, OfTwoWindowsTheOneThatWasUsedLastCounts) {
  testing::TempFolder folder;
  std::shared_ptr<ProfileState> profile = take_start_locks(folder.path());
  Worker worker;
  TerminalMemory memory(profile), other(profile);
  const headless::LastActive servers = headless::ServersList();
  EXPECT_TRUE(other.note_painted({key("p2"), worker.binding("p2")}, {}));
  EXPECT_TRUE(memory.note_painted({key("p1"), worker.binding("p1")}, {}));
  // The disk holds p1, which was painted last, so forgetting it leaves the list of servers there.
  // The other window's p2 had been overwritten and comes back only with its `save_again`.
  memory.forget_ended(*worker.connected, "p1");
  EXPECT_EQ(remembered(*profile), servers);

  other.save_again();
  EXPECT_EQ(remembered(*profile), headless::LastActive(worker.binding("p2")));
  // The same call now finds p2 on disk and must leave it alone.
  memory.forget_ended(*worker.connected, "p1");
  EXPECT_EQ(remembered(*profile), headless::LastActive(worker.binding("p2")));

  ResumeBinding next = worker.binding("p1");
  // Same pane id, but another boot: a p1 that ended in the old brain says nothing about the new
  // one.
  next.boot = "of the brain that was started next";
  EXPECT_TRUE(other.note_painted({key("p1"), next}, {}));
  memory.forget_ended(*worker.connected, "p1");
  EXPECT_EQ(remembered(*profile), headless::LastActive(next));
}

TEST(TerminalMemory, KnowsTheWayBackWhateverHasBecomeOfTheTerminal) {
  ShownWithoutWindow terminal("$ ");
  Connections& connections = terminal.connections;
  PaneSlot& slot = connections.current();
  // Declared outside `connect`, so that the receiver outlives the call that makes it.
  base::Receiver<SessionEvent> session;
  auto connect = [&](Worker& worker) {
    base::Receiver<WorkerEvent> events = connections.follow(slot, worker.start());
    worker.attach();
    session =
        connections.attach(slot, std::get<WorkerEvent::Attached>(std::move(events.recv()->what)));
  };
  TerminalMemory memory(nullptr);
  auto way = [&] { return memory.way_back(connections.slots(), terminal.shown); };

  connect(terminal.worker);
  EXPECT_TRUE(memory.note_painted({terminal.shown->key(), terminal.worker.binding()}, {}));
  EXPECT_EQ(way(), WayBack::Here);

  terminal.worker.connected->connection->mark_lost("the gateway was killed");
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(std::chrono::seconds(10)));
  EXPECT_FALSE(terminal.shown.is_live());
  EXPECT_TRUE(terminal.shown.comes_back_with(slot));
  // With the lost brain named in the slot, the pane is known to belong to this search, and waiting
  // is enough. The next state leaves it out, and the same cut-off pane has to be restored.
  slot.state = SlotState::Connecting{.status = "again", .lost = slot.brain()};
  EXPECT_EQ(way(), WayBack::Wait);
  slot.state = SlotState::Connecting{.status = "for the list of sessions"};
  EXPECT_EQ(way(), WayBack::Restore);
  connections.fail(slot, "gone");
  EXPECT_EQ(way(), WayBack::Restore);

  // The first has the identity of the worker before and stands for the same server, so only the
  // pane has to be opened. The second is a different brain, where the old pane can't be.
  Worker again, stranger("another brain");
  connect(again);
  EXPECT_EQ(way(), WayBack::OpenPane);
  connect(stranger);
  EXPECT_EQ(way(), WayBack::None);
}

TEST(TerminalMemory, NothingLeadsBackToAShellThatHasEnded) {
  ShownWithoutWindow terminal("$ ");
  PaneSlot& slot = terminal.connections.current();
  slot.state = SlotState::Connected{.brain = terminal.worker.connected, .commands = {}};
  TerminalMemory memory(nullptr);
  EXPECT_TRUE(memory.note_painted({terminal.shown->key(), terminal.worker.binding()}, {}));
  // The end is set before the connection breaks, so its text differs from the reason of the
  // failure. That difference is how `comes_back_with` knows that the shell was gone already.
  terminal.pane.glass->set_end("exited");
  EXPECT_TRUE(terminal.shown.has_ended());
  // Empties `last_`, and without it there is no slot to go back to, though the pane is cut off
  // afterwards.
  memory.forget_ended(*terminal.worker.connected, terminal.pane.id);
  terminal.worker.connected->connection->mark_lost("the gateway was killed");
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(std::chrono::seconds(10)));
  EXPECT_FALSE(terminal.shown.comes_back_with(slot));
  EXPECT_EQ(memory.way_back(terminal.connections.slots(), terminal.shown), WayBack::None);
}

}  // namespace
}  // namespace corvel
