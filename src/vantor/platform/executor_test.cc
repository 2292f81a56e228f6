/*
 * Drives the foreground and background executors with a dispatcher that moves when a test steps
 * it. The tests spawn tasks that append to a shared `log` or store a number, step the dispatcher
 * and compare what was left behind. Background jobs run on the test's own thread too, so `log`
 * needs no lock. Real threads appear in the last two tests, one for sending to a task and one for
 * the checks that a task stays on the thread that spawned it.
 */
#include "vantor/platform/executor.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "vantor/platform/fake/fake_dispatcher.h"
#include "vantor/platform/receive.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

class Tasks : public testing::Test {
 protected:
  // Unfinished tasks hold `this`, and a tracer writes to `log` as it is destroyed. Ending the
  // tasks here, before the members go, keeps that string alive for them.
  ~Tasks() override { foreground.cancel_all(); }

  std::shared_ptr<FakeDispatcher> dispatcher = std::make_shared<FakeDispatcher>();
  ForegroundExecutor foreground{dispatcher};
  BackgroundExecutor background{dispatcher};
  std::string log;
};

/// Says when it is destroyed.
struct Tracer {
  std::string* log;
  explicit Tracer(std::string* log) : log(log) {}
  // Emptying the source leaves one tracer that writes, so moving a lambda into its task adds no
  // extra "~".
  Tracer(Tracer&& other) noexcept : log(std::exchange(other.log, nullptr)) {}
  ~Tracer() {
    if (log) *log += "~";
  }
};

Future<int> twice(BackgroundExecutor background, int number) {
  co_return 2 * co_await background.spawn([number] { return number; });
}

TEST_F(Tasks, ATaskAwaitsOthersAndGivesItsValue) {
  TaskHandle<int> sum = foreground.spawn([this]() -> Future<int> {
    // Gives 2 * 10 = 20 here and 2 * 1 = 2 from the second task, so the sum is 22.
    int a = co_await twice(background, 10);
    TaskHandle<int> b = foreground.spawn(twice(background, 1));
    co_return a + co_await b;
  });
  EXPECT_FALSE(sum.is_finished());
  dispatcher->run();
  ASSERT_TRUE(sum.is_finished());

  int result = 0;
  // Without `detach` the handle would die at the end of this statement and cancel the task.
  foreground.spawn([&]() -> Future<void> { result = co_await sum; }).detach();
  dispatcher->run();
  EXPECT_EQ(result, 22);
}

TEST_F(Tasks, CapturedValuesLiveAsLongAsTheTask) {
  {
    std::string text = "a text that is too long for the short string buffer";
    foreground
        .spawn([this, text]() -> Future<void> {
          co_await background.timer(1s);
          log = text;
        })
        .detach();
  }
  // `advance` runs queued work before it moves the clock, so the timer is set at the start and
  // falls due after exactly 1 s.
  dispatcher->advance(999ms);
  EXPECT_EQ(log, "");
  dispatcher->advance(1ms);
  EXPECT_EQ(log.size(), 51u);
}

TEST_F(Tasks, DroppingAHandleDestroysTheCoroutineOnTheNextStep) {
  auto body = [this, tracer = Tracer(&log)]() -> Future<void> {
    log += "begin ";
    co_await background.timer(1s);
    log += "never ";
  };
  TaskHandle<void> task = foreground.spawn(std::move(body));
  dispatcher->run();
  // The old handle dies in this assignment and asks for the cancel; the coroutine's frame, with
  // the tracer in it, goes in the next `run`.
  task = {};
  EXPECT_EQ(log, "begin ");
  dispatcher->run();
  EXPECT_EQ(log, "begin ~");
  dispatcher->advance(2s);
  EXPECT_EQ(log, "begin ~");

  // Before its first step a task isn't begun at all.
  (void)foreground.spawn([this] { log += "never"; });
  dispatcher->run();
  EXPECT_EQ(log, "begin ~");
}

TEST_F(Tasks, ATaskMayDropItsOwnHandle) {
  TaskHandle<void> task;
  task = foreground.spawn([this, &task]() -> Future<void> {
    task = {};
    log += "on";
    co_await background.timer(1s);
    log += "never";
  });
  dispatcher->advance(2s);
  EXPECT_EQ(log, "on");
}

TEST_F(Tasks, WorkRunsInOrderAndAWokenTaskGoesToTheBack) {
  auto [sender, receiver] = base::channel<int>(base::unbounded);
  foreground
      .spawn([this, receiver = std::move(receiver)]() -> Future<void> {
        while (auto number = co_await next(receiver)) log += std::to_string(*number);
        log += "closed";
      })
      .detach();
  dispatcher->run();
  sender.send(1);
  sender.send(2);  // one wake for both
  foreground.spawn([this] { log += "x"; }).detach();
  // A single step takes both numbers, while "x" waits behind the wake.
  EXPECT_TRUE(dispatcher->run_one());
  EXPECT_EQ(log, "12");
  dispatcher->run();
  sender = {};
  dispatcher->run();
  EXPECT_EQ(log, "12xclosed");
}

TEST_F(Tasks, TimersEndInTheOrderOfTheirTime) {
  for (int delay : {30, 10, 20}) {
    foreground
        .spawn([this, delay]() -> Future<void> {
          co_await background.timer(delay * 1ms);
          log += std::to_string(delay) + " ";
        })
        .detach();
  }
  dispatcher->advance(25ms);
  EXPECT_EQ(log, "10 20 ");
  EXPECT_TRUE(background.timer(0ms).is_finished());
}

TEST_F(Tasks, ABackgroundJobHearsThatNobodyWantsIt) {
  TaskHandle<void> job = background.spawn(
      [this](std::stop_token stop) { log += stop.stop_requested() ? "stopped" : "ran"; });
  // The stop is requested before the job leaves the queue, so the wrapper in `start` returns
  // without calling it.
  job = {};
  dispatcher->run();
  EXPECT_EQ(log, "");  // not even begun
  background.spawn([this] { log += "ran"; }).detach();
  dispatcher->run();
  EXPECT_EQ(log, "ran");
}

TEST_F(Tasks, ManyThreadsSendToOneTask) {
  auto [sender, receiver] = base::channel<int>(base::unbounded);
  int sum = 0;
  foreground
      .spawn([&sum, receiver = std::move(receiver)]() -> Future<void> {
        while (auto number = co_await next(receiver)) sum += *number;
      })
      .detach();
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([sender] {
      for (int n = 0; n < 1000; ++n) sender.send(1);
    });
  }
  sender = {};
  // The bound makes a lost wake-up end in a failed check instead of an endless loop.
  for (int i = 0; i < 10000 && sum < 4000; ++i) {
    dispatcher->run();
    std::this_thread::yield();
  }
  // Joins the threads; the last `run` then takes what they sent after the loop.
  threads.clear();
  dispatcher->run();
  EXPECT_EQ(sum, 4000);
}

TEST_F(Tasks, BrokenPromisesStopTheProcess) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_DEATH(
      {
        std::thread([&] { foreground.spawn([] {}).detach(); }).join();
        dispatcher->run();
      },
      "local task polled by a thread that didn't spawn it. Task spawned at .*executor_test.cc:");
  EXPECT_DEATH(
      {
        foreground.spawn([] {}).detach();
        std::thread([&] { foreground.cancel_all(); }).join();
      },
      "local task dropped by a thread that didn't spawn it. Task spawned at .*executor_test.cc:");
}

}  // namespace
}  // namespace vantor
