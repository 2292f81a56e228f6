// Stories of somebody whose connection breaks, and comes back by itself.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "corvel/terminal_view/testing/desk.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using ::testing::HasSubstr;

TEST(LostConnection, WhatWasTypedForAnotherPaneNeverReachesTheOldOne) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  // From here on "reboot" is meant for the pane that was asked for, not for the one still shown.
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.type("reboot");
  terminal.worker.connected->connection->mark_lost("the gateway was killed");
  terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна. Последний ввод мог не дойти."));

  Worker again;
  // The new worker speaks through the channel that the window already listens to.
  std::swap(again.events, terminal.worker.events);
  again.attach();
  Pane pane(again, "p1", "$ ");
  pane.epoch = 2;
  pane.open();
  EXPECT_THAT(desk.seen(), HasSubstr("$"));
  // Only the size is sent. p1 is back, but the text was never meant for it.
  EXPECT_EQ(again.asked(), "<129x27>");
  desk.platform->fake_dispatcher->advance(std::chrono::seconds(1));
  desk.type("x");
  EXPECT_EQ(again.asked(), "x");
}

TEST(LostConnection, WhatWasTypedLongAgoIsNotTypedAnyMoreAndTheUserReadsSo) {
  for (bool is_old : {true, false}) {
    Terminal terminal;
    Desk& desk = terminal.desk;
    terminal.worker.connected->connection->mark_lost("the gateway was killed");
    terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна"}});
    desk.settle();
    if (is_old) desk.type("reboot");
    // Eleven seconds are too long for "reboot" to wait. The "ls" typed after them is dropped along
    // with it, and the user is told. Without the old text, "ls" arrives, and even before the size.
    desk.platform->fake_dispatcher->advance(std::chrono::seconds(11));
    desk.type("ls");

    Worker again;
    std::swap(again.events, terminal.worker.events);
    again.attach();
    Pane pane(again, "p1", "$ ");
    pane.epoch = 2;
    pane.open();
    const bool is_told = desk.seen().contains("Последний ввод мог не дойти.");
    EXPECT_EQ(is_told, is_old);
    EXPECT_EQ(again.asked(), is_old ? "<129x27>" : "ls<129x27>");
  }
}

}  // namespace
}  // namespace corvel
