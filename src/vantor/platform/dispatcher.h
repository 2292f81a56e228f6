// Where work is run: on the main thread, on other threads, or later. The tasks
// of executor.h are built on it.
#pragma once
#include <chrono>
#include <functional>

#include "base/instant.h"

namespace vantor {

using base::Instant;
using Duration = std::chrono::nanoseconds;
using Runnable = std::move_only_function<void()>;

/// Any thread may use it. No work is ever refused: it waits until it can run.
class PlatformDispatcher {
 public:
  virtual ~PlatformDispatcher() = default;

  virtual bool is_main_thread() const = 0;
  /// Runs the work on some other thread. It may block for long.
  virtual void dispatch(Runnable work) = 0;
  /// Runs work on the main thread, in the order of the calls, between the messages of the windows.
  virtual void dispatch_on_main_thread(Runnable work) = 0;
  /// Like `dispatch`, after `delay`.
  virtual void dispatch_after(Duration delay, Runnable work) = 0;
  virtual Instant now() const = 0;

  /// Main thread, only while quitting: runs work for the main thread as it
  /// comes, until `done` answers true after a piece of it or the deadline has passed.
  virtual void run_main_thread_until(Instant deadline, const std::function<bool()>& done) = 0;
};

}  // namespace vantor
