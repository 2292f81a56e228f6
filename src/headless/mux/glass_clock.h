// Calls panes and connections back at a given time: to show output that was withheld for too
// long, to wake a view that was woken just before, to return credit that had to wait, to see
// whether a brain still answers.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "base/channel.h"  // base::Instant
#include "platform/os/clock.h"

namespace headless {

/// Any thread may use it. The process has one that runs on a thread of its own, see
/// glass_clock(); a test makes another and calls run_due().
class GlassClock {
 public:
  explicit GlassClock(const platform::Clock& clock) : clock_(clock) {}
  GlassClock(const GlassClock&) = delete;

  class Sleeper {
   public:
    virtual ~Sleeper() = default;
    /// Does whatever is due, and asks for the next call if something isn't yet.
    virtual void wake_up() = 0;
  };

  base::Instant now() const { return clock_.now(); }
  /// Keeps the earliest time that a sleeper asked for.
  void schedule(const std::weak_ptr<Sleeper>& sleeper, base::Instant deadline);

  /// Wakes those whose time has come. For one thread.
  void run_due();

 private:
  friend GlassClock& glass_clock();
  void start_thread();
  [[noreturn]] void run_forever();

  struct Entry {
    std::weak_ptr<Sleeper> sleeper;
    base::Instant deadline;
  };

  const platform::Clock& clock_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::vector<Entry> entries_;
  bool wants_thread_ = false;
  std::vector<Entry> due_;  // of the thread that runs
};

/// The clock of the process, which lasts as long as it.
GlassClock& glass_clock();

}  // namespace headless
