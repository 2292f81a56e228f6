// Work in the background:
//
//   pool().run([] { ... });
//   pool().run_after(200ms, [] { ... });
//
// Work may block for minutes: while all threads are stuck the pool grows. It
// never refuses work and starts it in order.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>

namespace platform {

using Work = std::move_only_function<void()>;

class Pool {
 public:
  static std::atomic<Pool*> in_force;

  virtual ~Pool() = default;
  virtual void run(Work work) = 0;
  virtual void run_after(std::chrono::nanoseconds delay, Work work) = 0;
};

/// The pool in force: the process's own, which lives to its end, unless a test
/// stands in (testing/stand_in.h).
Pool& pool();

/// Threads that come when work waits and leave when none has come for a while.
class ThreadPool : public Pool {
 public:
  ThreadPool();
  /// Drops the work that hasn't begun and waits for the rest.
  ~ThreadPool() override;

  void run(Work work) override;
  void run_after(std::chrono::nanoseconds delay, Work work) override;

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace platform
