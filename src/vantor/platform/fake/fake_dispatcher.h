// Runs everything on the test's own thread, when the test says so, on a clock
// that the test moves.
#pragma once
#include <deque>
#include <map>
#include <mutex>
#include <thread>

#include "vantor/platform/dispatcher.h"

namespace vantor {

class FakeDispatcher final : public PlatformDispatcher {
 public:
  bool is_main_thread() const override { return std::this_thread::get_id() == main_thread_; }
  void dispatch(Runnable work) override;
  void dispatch_on_main_thread(Runnable work) override;
  void dispatch_after(Duration delay, Runnable work) override;
  Instant now() const override { return now_; }
  void run_main_thread_until(Instant deadline, const std::function<bool()>& done) override;

  /// Runs the oldest piece of work for the main thread; false when there is none.
  bool run_one();
  /// Runs main-thread and background work until none is left. Timers wait for the clock.
  void run();
  /// Moves the clock on, with the timers that become due in their order, and runs it all.
  void advance(Duration time);

 private:
  bool run_first_of(std::deque<Runnable>& queue);
  /// The next timer that is due by `end`; the clock moves on to it.
  Runnable take_timer(Instant end);

  const std::thread::id main_thread_ = std::this_thread::get_id();
  std::mutex lock_;
  std::deque<Runnable> main_;
  std::deque<Runnable> background_;
  std::multimap<Instant, Runnable> timers_;
  Instant now_ = Instant() + std::chrono::hours(1);
};

}  // namespace vantor
