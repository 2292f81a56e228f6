/*
 * Exercises `SubscriberSet` through one fixture, whose callbacks append their names to a log. The
 * log thus shows who was called and in which order, including when callbacks subscribe, leave or
 * destroy the set while it notifies.
 */
#include "vantor/app/subscriptions.h"

#include <gtest/gtest.h>

#include <string>

namespace vantor {
namespace {

class Subscribers : public testing::Test {
 protected:
  SubscriberSet<> set;
  std::string log;

  // With `stays` false the callback is called once and then removed by its own answer.
  Subscription add(std::string name, bool stays = true) {
    Subscription subscription = set.insert([this, name, stays] {
      log += name;
      return stays;
    });
    subscription.activate();
    return subscription;
  }
  std::string notify() {
    log.clear();
    set.notify();
    return log;
  }
};

TEST_F(Subscribers, AreCalledInOrderUntilTheyLeave) {
  Subscription a = add("a"), b = add("b", false), c = add("c");
  EXPECT_EQ(notify(), "abc");
  EXPECT_EQ(notify(), "ac");
  a = {};
  EXPECT_EQ(notify(), "c");
  c.detach();
  EXPECT_EQ(notify(), "c");
}

TEST_F(Subscribers, WaitForTheirActivation) {
  Subscription quiet = set.insert([this] { return log += "q", true; });
  EXPECT_EQ(notify(), "");
  quiet.activate();
  EXPECT_EQ(notify(), "q");
}

TEST_F(Subscribers, MayComeAndGoDuringANotification) {
  Subscription second, newcomer;
  Subscription first = set.insert([&] {
    log += "1";
    second = {};                              // still called this time
    // In the second round this replaces the subscriber of the first. The old one is merely flagged
    // while the set runs, so it is still called, and the new one waits: "1n" has a single n.
    if (log.size() < 9) newcomer = add("n");  // not called this time
    set.notify();                             // nested: nothing
    return true;
  });
  first.activate();
  second = add("2");
  EXPECT_EQ(notify(), "12");
  EXPECT_EQ(notify(), "1n");
}

TEST_F(Subscribers, ACallbackMayDropItselfAndTheWholeSet) {
  auto doomed = std::make_unique<SubscriberSet<>>();
  // The running `notify` shares ownership of the list, so the callback and its captured text
  // outlive both the subscription and the set until it returns.
  Subscription self =
      doomed->insert([&, text = std::string("a text on the heap, so that it shows")] {
        self = {};
        doomed.reset();
        log += text;
        return true;
      });
  self.activate();
  doomed->notify();
  EXPECT_EQ(log, "a text on the heap, so that it shows");
}

}  // namespace
}  // namespace vantor
