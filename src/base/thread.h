// Named threads. The system cuts names to 15 bytes; `current_thread_name`
// keeps the whole one.
#pragma once
#include <pthread.h>

#include <functional>
#include <string>

#include "base/result.h"

namespace base {

inline constexpr size_t default_stack = 2 << 20;

/// A running thread. Joined when the object goes, unless it was detached.
class Thread {
 public:
  Thread() = default;
  Thread(Thread&& other) noexcept;
  Thread& operator=(Thread&& other) noexcept;
  ~Thread() { join(); }

  /// Fails when the system has no room for another thread.
  static Result<Thread> start(std::string name, std::move_only_function<void()> body,
                              size_t stack = default_stack);

  /// Waits for the end. Nothing happens where there is no thread any more, or
  /// when a thread joins itself: it is then detached.
  void join();
  void detach();
  bool joinable() const { return running_; }

 private:
  pthread_t handle_{};
  bool running_ = false;
};

/// The full name of the calling thread; empty where `Thread` did not start it.
const std::string& current_thread_name();

}  // namespace base
