/*
 * Checks where steps lead over two servers and whose loss matters to the user, without a window.
 * The fixture puts real `Connections`, `Pauses` and `Typing` around a shown p1, and fills the
 * slots by hand instead of connecting.
 */
#include "corvel/terminal_view/next_terminal.h"

#include <gtest/gtest.h>

#include "corvel/terminal_view/testing/desk.h"

namespace corvel {
namespace {

/// Two servers, of which the current one has p1 and p2, and the other one p3.
struct NextTerminalTest : ::testing::Test, ShownWithoutWindow {
  NextTerminalTest() : ShownWithoutWindow("$ ") {
    connect(home, worker, {"p1", "p2"});
    connect(yard, other, {"p3"});
  }
  static void connect(PaneSlot& slot, const Worker& worker, const std::vector<std::string>& panes) {
    slot.state = SlotState::Connected{worker.connected, {}};
    // All panes have the same title, which shows up again in the name of the awaited terminal.
    for (const std::string& pane : panes) slot.rows.push_back({.pane_id = pane, .title = "make"});
  }
  std::optional<ServerPane> after(FarCommand::JumpTo to) { return next.after(PaneStep{to}); }

  Worker other;
  // The order of the members matters: `both` is built from this folder, the two slots are
  // references into `both`, and `next` keeps references to what stands above it.
  testing::TempFolder folder;
  Connections both = [&] {
    // The entry must be in the pool before `Connections` is made from the folder, or there would
    // be no slot for `yard` to refer to.
    EXPECT_TRUE(add_to_pool(folder.path(), {headless::FarSsh{"yard"}, "Yard"}));
    return Connections(folder.path(), headless::LocalMux{});
  }();
  PaneSlot& home = both.current();
  PaneSlot& yard = *both.slots().find(headless::FarSsh{"yard"});
  Pauses pauses{std::nullopt};
  Typing typing;
  NextTerminal next{both, shown, pauses, typing};
  const vantor::Instant now = vantor::Instant() + std::chrono::hours(1);
};

TEST_F(NextTerminalTest, AStepLeadsOverAllServers) {
  using enum FarCommand::JumpTo;
  EXPECT_EQ(next.here(), (ServerPane{home.id, "p1"}));
  EXPECT_EQ(after(Next), (ServerPane{home.id, "p2"}));
  // p1 is the first of all, so a step back wraps round to the last, p3.
  EXPECT_EQ(after(Previous), (ServerPane{yard.id, "p3"}));
  EXPECT_FALSE(after(Waiting)) << "nobody calls";
  // Two steps from p1 pass p2 and end on the other server.
  EXPECT_EQ(next.after_over_servers(PaneWalk{2}), (ServerPane{yard.id, "p3"}));
  // A walk isn't a search, so the none below comes from there being only one server with panes.
  yard.rows.clear();
  EXPECT_FALSE(next.after_over_servers(PaneWalk{1})) << "the worker knows the way";
}

TEST_F(NextTerminalTest, OnlyTheServerOfTheTerminalThatIsAwaitedMatters) {
  EXPECT_EQ(next.server(), home.id);
  next.begin(ServerPane{yard.id, "p3"}, now);
  EXPECT_EQ(next.server(), yard.id);
  EXPECT_EQ(typing.late_terminal(now + std::chrono::seconds(1)), ": Yard · make");
  // Nothing else is awaited now, so `server` falls back to the current connection.
  typing.call_off();
  EXPECT_EQ(next.server(), home.id) << "they are still there";
}

}  // namespace
}  // namespace corvel
