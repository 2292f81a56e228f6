#include "corvel/terminal_view/terminal_memory.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/terminal_view/testing/desk.h"

namespace corvel {
namespace {

using headless::LocalMux;

ActivePaneKey key(std::string pane) {
  return {1, {"local", "u", std::move(pane)}};
}

TEST(TerminalMemory, BelievesARestoredTerminalOnceItWasPainted) {
  Worker worker;
  TerminalMemory memory(nullptr);
  memory.await(worker.binding("gone"));
  EXPECT_FALSE(memory.is_awaited(*worker.connected));
  memory.await(worker.binding("p1"));
  EXPECT_TRUE(memory.is_awaited(*worker.connected));

  const std::vector<PoolEntry> pool{{LocalMux{}, ""}};
  EXPECT_FALSE(memory.note_painted({key("p2"), worker.binding("p2")}, pool));
  EXPECT_FALSE(memory.note_painted({key("p1"), worker.binding("p1")}, {})) << "forgotten";
  EXPECT_TRUE(memory.is_awaiting());
  EXPECT_TRUE(memory.note_painted({key("p1"), worker.binding("p1")}, pool));
  EXPECT_FALSE(memory.is_awaiting());
  EXPECT_FALSE(memory.has_to_hear_of(key("p1")));
  EXPECT_TRUE(memory.has_to_hear_of(key("p2")));

  ResumeBinding before = worker.binding("p1");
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
  for (std::string pane : {"p1", "p2", "p3"})
    EXPECT_TRUE(memory.note_painted({key(pane), worker.binding(pane)}, {}));
  profile->writer.wait();
  auto saved = profile->last_active.load<headless::LastActive>();
  ASSERT_TRUE(saved && *saved);
  EXPECT_EQ((*saved)->value, headless::LastActive(worker.binding("p3")));

  EXPECT_TRUE(*memory.save_servers_list().recv());
  std::filesystem::remove(last_active_path(folder.path()));
  std::filesystem::create_directory(last_active_path(folder.path()));
  EXPECT_FALSE(*memory.save_servers_list().recv());
}

}  // namespace
}  // namespace corvel
