// Wakes the worker of a connection, whatever it waits for.
#pragma once
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "base/channel.h"  // base::Instant

namespace corvel {

/// Any thread may ring it; one waits.
class SessionBell {
 public:
  void ring() {
    std::lock_guard lock(lock_);
    rung_ = true;
    wakes_.notify_one();
  }
  /// A pane has shown its first screen, or has ended.
  void ring_for_panes() {
    panes_changed_ = true;
    ring();
  }
  bool take_panes_changed() { return panes_changed_.exchange(false); }

  /// Returns once it was rung since the last call, or at the deadline, if there is one.
  void wait(std::optional<base::Instant> deadline) {
    std::unique_lock lock(lock_);
    auto is_rung = [&] { return rung_; };
    if (deadline) {
      wakes_.wait_until(lock, *deadline, is_rung);
    } else {
      wakes_.wait(lock, is_rung);
    }
    rung_ = false;
  }

 private:
  std::mutex lock_;
  std::condition_variable wakes_;
  bool rung_ = false;
  std::atomic<bool> panes_changed_ = false;
};

}  // namespace corvel
