// Writes what the client remembers, so that the main thread waits neither for a disk nor for
// another client's lock.
//
//   writer.write([&store, terminal] { store.save_checked(terminal); });
#pragma once
#include <functional>
#include <mutex>

#include "base/channel.h"
#include "base/thread.h"

namespace corvel {

/// One thread, which begins with the first work. Whoever lets go of the writer waits until all
/// is done.
class StateWriter {
 public:
  using Work = std::move_only_function<void()>;

  /// Does the work after all that was given before.
  void write(Work work);
  /// Returns when all that was given so far is done.
  void wait();

 private:
  std::mutex lock_;
  // The sender is destroyed before the thread, which ends by that.
  base::Thread thread_;
  base::Sender<Work> work_;
};

}  // namespace corvel
