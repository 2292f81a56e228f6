/*
 * Checks that the pool grows when its workers block, runs each job once, orders delayed work by
 * its time and, at its end, waits for running work. Latches tell the tests when jobs have got
 * somewhere. In the first three tests, what the jobs refer to is declared before the pool, so the
 * pool's destructor has waited for its workers before any of it goes. The last two tests cover the
 * replaceable pool and the manual clock.
 */
#include "platform/os/thread_pool.h"

#include <gtest/gtest.h>

#include <future>
#include <latch>
#include <mutex>
#include <vector>

#include "platform/os/clock.h"
#include "platform/os/testing/stand_in.h"

namespace platform {
namespace {

using namespace std::chrono_literals;

TEST(ThreadPool, GrowsWhileAllItsWorkIsStuck) {
  // Each job waits for all others: with fewer threads than jobs nobody gets on.
  constexpr int jobs = 60;
  std::latch all(jobs), done(jobs);
  ThreadPool pool;
  // With 4 hardware threads 8 workers start at once. The other 52 jobs depend on the keeper, which
  // adds at most 8 at a look and so needs seven rounds or more.
  for (int i = 0; i < jobs; ++i) {
    pool.run([&] {
      all.arrive_and_wait();
      done.count_down();
    });
  }
  done.wait();
}

TEST(ThreadPool, RunsShortWorkFromManyThreadsOnce) {
  std::atomic<int> ran = 0;
  std::latch done(4 * 2000);
  ThreadPool pool;
  // Declared after the pool and so destroyed first: a future from std::async waits for its thread,
  // and no sender is still inside run() when the pool goes.
  std::vector<std::future<void>> senders;
  for (int sender = 0; sender < 4; ++sender) {
    senders.push_back(std::async(std::launch::async, [&] {
      for (int i = 0; i < 2000; ++i) {
        pool.run([&] {
          ++ran;
          done.count_down();
        });
      }
    }));
  }
  // A lost job would leave this waiting for good.
  done.wait();
  EXPECT_EQ(ran, 8000);
}

TEST(ThreadPool, DelayedWorkRunsInTheOrderOfItsTimeAndNotBefore) {
  std::mutex lock;
  std::vector<int> order;
  std::latch done(3);
  ThreadPool pool;
  auto begin = std::chrono::steady_clock::now();
  for (int delay : {60, 0, 30}) {
    pool.run_after(std::chrono::milliseconds(delay), [&, delay] {
      std::lock_guard held(lock);
      EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(delay));
      order.push_back(delay);
      done.count_down();
    });
  }
  pool.run_after(std::chrono::nanoseconds::max(),
                 [] { ADD_FAILURE() << "a far time is no past time"; });
  done.wait();
  EXPECT_EQ(order, (std::vector{0, 30, 60}));
}

TEST(ThreadPool, EndsWithItsRunningWorkAndDropsTheRest) {
  auto kept = std::make_shared<int>(0);
  std::atomic<bool> finished = false;
  {
    ThreadPool pool;
    std::latch begun(1);
    pool.run([&] {
      begun.count_down();
      std::this_thread::sleep_for(10ms);
      finished = true;
    });
    pool.run_after(1h, [kept] {});
    // Without this the destructor could drop the job before a worker took it, and `finished` would
    // stay false.
    begun.wait();
  }
  EXPECT_TRUE(finished);
  // A single owner is left only if the pool destroyed the dropped job along with its captured
  // copy.
  EXPECT_EQ(kept.use_count(), 1);
}

TEST(Pool, ATestCanStandIn) {
  struct Inline : Pool {
    void run(Work work) override { work(); }
    void run_after(std::chrono::nanoseconds, Work work) override { work(); }
  } here;
  StandIn<Pool> in_force(here);
  bool ran = false;
  pool().run_after(1h, [&] { ran = true; });
  EXPECT_TRUE(ran);
}

TEST(ManualClock, MovesOnlyWhenToldOrSleptOn) {
  ManualClock clock;
  auto begin = clock.now();
  EXPECT_EQ(clock.now(), begin);
  clock.advance(2ms);
  clock.sleep(24h);
  EXPECT_EQ(clock.now() - begin, 24h + 2ms);
  EXPECT_EQ(clock.time() - ManualClock::start, 25h + 2ms);
}

}  // namespace
}  // namespace platform
