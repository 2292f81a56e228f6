/*
 * Tests channels, threads, the log and the fatal exit by what can be seen from outside. The
 * channel tests cover waiting, timeouts and both ways of closing: dropping every sender, and
 * closing the receiver. The log test changes the level and the sink, and sets both again before it
 * ends.
 */
#include <gtest/gtest.h>

#include <memory>
#include <numeric>
#include <thread>
#include <vector>

#include "base/channel.h"
#include "base/fatal.h"
#include "base/log.h"
#include "base/thread.h"

namespace base {
using namespace std::chrono_literals;
namespace {

Instant soon(std::chrono::milliseconds wait) {
  return std::chrono::steady_clock::now() + wait;
}

Thread start(std::string name, std::move_only_function<void()> body) {
  return Thread::start(std::move(name), std::move(body)).value();
}

TEST(Channel, EachSenderKeepsItsOrderAndNothingIsLost) {
  for (size_t capacity : {size_t{0}, size_t{1}, size_t{7}, unbounded}) {
    auto [sender, receiver] = channel<std::pair<int, int>>(capacity);
    std::vector<Thread> threads;
    for (int id = 0; id < 4; ++id) {
      threads.push_back(start("sender", [id, sender = sender] {
        for (int n = 0; n < 500; ++n) sender.send({id, n});
      }));
    }
    // The threads hold copies of the sender. The loop below ends only when the last sender is
    // gone, so this one must go, too, or recv() would wait forever.
    sender = {};
    // The number expected next from each sender. A lost, doubled or swapped value breaks the
    // comparison.
    std::vector<int> next(4);
    while (auto value = receiver.recv()) ASSERT_EQ(value->second, next[value->first]++);
    EXPECT_EQ(next, std::vector<int>(4, 500)) << "capacity " << capacity;
  }
}

TEST(Channel, AFullOneTimesOutAndLeavesTheValueWithTheSender) {
  auto [sender, receiver] = channel<std::unique_ptr<int>>(1);
  EXPECT_EQ(sender.try_send(std::make_unique<int>(1)), ChannelStatus::Done);
  auto second = std::make_unique<int>(2);
  // A refused value isn't taken in spite of std::move, so the same pointer can be tried again and
  // is still set afterwards.
  EXPECT_EQ(sender.try_send(std::move(second)), ChannelStatus::TimedOut);
  EXPECT_EQ(sender.send_until(std::move(second), soon(5ms)), ChannelStatus::TimedOut);
  ASSERT_TRUE(second);
  EXPECT_EQ(**receiver.try_recv(), 1);
  EXPECT_EQ(receiver.try_recv().error(), ChannelStatus::TimedOut);
  EXPECT_EQ(receiver.recv_until(soon(5ms)).error(), ChannelStatus::TimedOut);
}

TEST(Channel, ARendezvousNeedsAWaitingReceiver) {
  auto [sender, receiver] = channel<int>(0);
  // Capacity 0 has no place to keep a value, so try_send fails while no receiver waits.
  EXPECT_EQ(sender.try_send(1), ChannelStatus::TimedOut);
  Thread thread = start("sender", [sender = sender] { sender.send(2); });
  EXPECT_EQ(receiver.recv().value(), 2);
}

TEST(Channel, EitherEndLearnsThatTheOtherIsGone) {
  auto [sender, receiver] = channel<int>(4);
  int wakes = 0;
  receiver.set_waker([&] { ++wakes; });
  sender.send(1);
  sender = {};
  // One wake is for the value, one for the loss of the last sender.
  EXPECT_EQ(wakes, 2);
  EXPECT_EQ(receiver.recv().value(), 1);
  EXPECT_EQ(receiver.recv().error(), ChannelStatus::Closed);

  auto [blocked, closing] = channel<int>(1);
  blocked.send(1);
  Thread thread = start("closer", [receiver = std::move(closing)]() mutable {
    // The channel is full, so the send below should already be blocked when the receiver closes.
    std::this_thread::sleep_for(5ms);
    receiver.close();
  });
  EXPECT_EQ(blocked.send(2), ChannelStatus::Closed);
}

TEST(Thread, KeepsItsFullNameAndHasTheStackItAskedFor) {
  std::string name;
  Result<Thread> thread = Thread::start(
      "ondrel-mux-glass-clock",
      [&] {
        // 12 MiB of the 16 asked for, more than the 8 that Linux threads usually get. On a stack
        // that grows down, the write touches the far end.
        volatile char deep[12 << 20];
        deep[0] = 1;
        name = current_thread_name();
      },
      16 << 20);
  thread->join();
  // These 22 characters are more than the 15 that Linux keeps as a thread's name.
  EXPECT_EQ(name, "ondrel-mux-glass-clock");
}

TEST(Log, WritesOnlyWhatTheLevelLetsThrough) {
  std::vector<std::string> lines;
  set_log_sink([&](LogLevel, std::string_view target, std::string_view text) {
    lines.push_back(fmt::format("{}: {}", target, text));
  });
  log(LogLevel::Debug, "parvex::ansi", "unhandled {}", 1);
  set_log_level(LogLevel::Debug);
  log(LogLevel::Debug, "parvex::ansi", "unhandled {}", 2);
  set_log_level(LogLevel::Warn);
  // The sink refers to `lines`, so it has to go before they do.
  set_log_sink({});
  EXPECT_EQ(lines, std::vector<std::string>{"parvex::ansi: unhandled 2"});
}

TEST(FatalDeathTest, PrintsItsMessageAndAborts) {
  EXPECT_EXIT(fatal("cannot update {} twice", "Door"), testing::KilledBySignal(SIGABRT),
              "cannot update Door twice");
}

}  // namespace
}  // namespace base
