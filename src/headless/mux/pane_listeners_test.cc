/*
 * Checks, over real channels and with a registry for each test, who hears an event and when a
 * listener is dropped. The same pane id on two backends shows that both must match.
 */
#include "headless/mux/pane_listeners.h"

#include <gtest/gtest.h>

namespace headless {
namespace {

const TerminalBackend local{TerminalTarget{}};
const TerminalBackend debian{TerminalTarget{TerminalTarget::Wsl{"Debian"}}};

TEST(PaneListeners, AnEventReachesWhoeverListensToThatPane) {
  PaneListenerRegistry registry;
  auto [first_in, first] = base::channel<PaneEvent>(8);
  auto [second_in, second] = base::channel<PaneEvent>(8);
  auto [other_in, other] = base::channel<PaneEvent>(8);
  // Room for one value: the second event's wake finds it full, and the listener must still get
  // that event.
  auto [wake_in, wake] = base::channel<std::monostate>(1);
  registry.add(local, "p1", std::move(first_in), std::move(wake_in));
  registry.add(local, "p1", std::move(second_in));
  registry.add(debian, "p1", std::move(other_in));

  registry.publish_output(local, "p1", 3, 7, "text", true);
  registry.publish_size(local, "p1", 3, 8, 80, 24);
  auto output = std::get<PaneEvent::Output>(first.try_recv()->what);
  EXPECT_EQ(*output.bytes, "text");
  EXPECT_TRUE(output.epoch == 3 && output.change == 7 && output.flushed);
  // Compares the pointers: both listeners hold the same string, not equal copies.
  EXPECT_EQ(std::get<PaneEvent::Output>(second.try_recv()->what).bytes, output.bytes);
  EXPECT_EQ(std::get<PaneEvent::Size>(first.try_recv()->what).cols, 80);
  EXPECT_TRUE(wake.try_recv());
  EXPECT_FALSE(other.try_recv());
}

TEST(PaneListeners, AListenerGoesWithItsReceiver) {
  PaneListenerRegistry registry;
  auto [gone_in, gone] = base::channel<PaneEvent>(8);
  auto [full_in, full] = base::channel<PaneEvent>(1);
  auto [stays_in, stays] = base::channel<PaneEvent>(8);
  registry.add(local, "p1", std::move(gone_in));
  registry.add(local, "p1", std::move(full_in));
  registry.add(debian, "p1", std::move(stays_in));
  EXPECT_TRUE(registry.has_listener(local, "p1"));
  EXPECT_FALSE(registry.has_listener(local, "p2"));

  // The first event fails on the closed channel but fills the one with room for one, so a listener
  // is left. The second finds that one full, and p1 has none.
  gone.close();
  registry.publish_ended(local, "p1", 1);
  EXPECT_TRUE(registry.has_listener(local, "p1"));
  registry.publish_ended(local, "p1", 2);
  EXPECT_FALSE(registry.has_listener(local, "p1"));
  EXPECT_TRUE(registry.has_listener(debian, "p1"));
  // The event queued before the drop can still be read.
  EXPECT_EQ(std::get<PaneEvent::Ended>(full.try_recv()->what).epoch, 1);
}

}  // namespace
}  // namespace headless
