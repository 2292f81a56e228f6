/*
 * Checks stepping, the search for waiting panes and the warm plan on three connected servers with
 * 2, 2 and 1 panes, and then the caption of a single connection. The fixture fills the slots
 * directly, without a worker. Pane ids start again at p1 in each server, so a mix-up of servers
 * shows.
 */
#include "corvel/terminal_view/several_servers.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "corvel/palette/testing/sample_session.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/pauses.h"
#include "corvel/terminal_view/testing/desk.h"

namespace corvel {
namespace {

// The numbers follow the order in which the fixture adds its samples.
constexpr SlotId home{1}, work{2}, play{3};

struct SeveralServers : ::testing::Test {
  SeveralServers() {
    for (const char* sample : {"A[: a | : b]", "B[: c! | : d]", "C[: e!]"}) {
      PaneSlot& slot = slots.ensure(headless::LocalMux{sample}, sample, true);
      slot.state = SlotState::Connected{};
      slot.session = sample_session(sample);
      slot.rows = slot.session->rows;
    }
  }
  // Writes the plan as one word for each connected server: the number wanted, then the ids asked
  // for by name. "1p2" is one pane, p2.
  std::string plan(const ServerPane& shown) const {
    std::string text;
    for (const WarmPlan& plan : plan_warm_panes(slots, shown)) {
      text += fmt::format("{}", plan.panes.wanted);
      for (const std::string& pane : plan.panes.pane_ids) text += pane;
      text += ' ';
    }
    return text;
  }
  /// Its rows stay while its worker looks for it.
  void lose(SlotId server) { slots.find(server)->state = SlotState::Connecting{}; }
  PaneSlots slots;
};

// The five panes have places 0 to 4: three steps from the first reach place 3, p2 of the second
// server, and -11 ends where -1 does. Without the last server the ring has four.
TEST_F(SeveralServers, StepsGoOverAllPanesAndRound) {
  EXPECT_EQ(Pauses({}).step(slots, {home, "p1"}, 1), (ServerPane{home, "p2"}));
  EXPECT_EQ(Pauses({}).step(slots, {home, "p1"}, 3), (ServerPane{work, "p2"}));
  EXPECT_EQ(Pauses({}).step(slots, {home, "p1"}, -1), (ServerPane{play, "p1"}));
  EXPECT_EQ(Pauses({}).step(slots, {home, "p1"}, -11), (ServerPane{play, "p1"}));
  EXPECT_EQ(Pauses({}).step(slots, {home, "gone"}, 1), std::nullopt);
  lose(play);
  EXPECT_EQ(Pauses({}).step(slots, {home, "p1"}, -1), (ServerPane{work, "p2"}));
  EXPECT_EQ(Pauses({}).step(slots, {work, "p2"}, 1), (ServerPane{home, "p1"}));
  EXPECT_EQ(Pauses({}).step(slots, {play, "p1"}, 1), (ServerPane{home, "p1"}));
}

TEST_F(SeveralServers, ThePaneThatWaitsNextComesFirst) {
  EXPECT_EQ(next_waiting_pane(slots, {home, "p2"}, false), (ServerPane{work, "p1"}));
  EXPECT_EQ(next_waiting_pane(slots, {work, "p1"}, false), (ServerPane{play, "p1"}));
  EXPECT_EQ(next_waiting_pane(slots, {play, "p1"}, false), (ServerPane{work, "p1"}));
  lose(play);
  // The only pane left that waits is the one the search starts from, and that isn't an answer.
  EXPECT_EQ(next_waiting_pane(slots, {work, "p1"}, false), std::nullopt);
}

TEST_F(SeveralServers, WhatIsBesideThePaneIsKeptAtHand) {
  EXPECT_EQ(plan({home, "p1"}), "3 0 1p1 ");
  EXPECT_EQ(plan({home, "p2"}), "3 1p1 0 ");
  EXPECT_EQ(plan({play, "p1"}), "1p1 1p2 2 ");
  // A pane that isn't found has no neighbours, so its server gets all four.
  EXPECT_EQ(plan({home, ""}), "4 0 0 ");
  lose(work);
  // Both neighbours are now of the same server, which is to keep the two by name.
  EXPECT_EQ(plan({play, "p1"}), "2p1p2 2 ");
}

TEST(ConnectionCaption, SaysHowItIs) {
  PaneSlot slot{.id = home};
  auto with = [&](size_t panes) {
    slot.rows.resize(panes);
    return connection_caption(slot);
  };
  EXPECT_EQ(with(0), "○ не подключён");
  slot.state = SlotState::Connecting{};
  EXPECT_EQ(with(0), "… подключение");
  slot.state = SlotState::Failed{" \n"};
  EXPECT_EQ(with(0), "× оффлайн");
  // The noun follows the last digits of the number: 21 goes like 1, but 12 and 111 go like 5,
  // because 11 to 14 at the end are exceptions.
  slot.state = SlotState::Connected{};
  constexpr std::pair<size_t, const char*> cases[] = {
      {0, "● 0 панелей"},   {1, "● 1 панель"},   {3, "● 3 панели"},     {5, "● 5 панелей"},
      {12, "● 12 панелей"}, {21, "● 21 панель"}, {111, "● 111 панелей"}};
  for (const auto& [panes, text] : cases) EXPECT_EQ(with(panes), text);
}

}  // namespace
}  // namespace corvel
