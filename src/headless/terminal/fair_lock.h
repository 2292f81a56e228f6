// A lock that a busy thread can't keep to itself: whoever waits gets it next, even if
// the holder asks for it again at once. For std::unique_lock and the like.
#pragma once
#include <mutex>

namespace headless {

class FairLock {
 public:
  void lock() {
    std::lock_guard turn(queue_);
    lock_.lock();
  }
  void unlock() { lock_.unlock(); }

 private:
  std::mutex queue_;  // held by the one who waits next
  std::mutex lock_;
};

}  // namespace headless
