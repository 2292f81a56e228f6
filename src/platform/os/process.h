// A program that this process started.
#pragma once
#include <sys/types.h>

#include <optional>
#include <utility>

#include "base/result.h"
#include "platform/os/descriptor.h"

namespace platform {

/// Used by one thread at a time. When the object goes, a program that still runs
/// is killed: none is ever left behind.
class Process {
 public:
  /// Takes over a child that nobody else waits for.
  explicit Process(pid_t id) : id_(id) {}
  Process(Process&& other) noexcept
      : id_(std::exchange(other.id_, 0)), exit_code_(other.exit_code_) {}
  Process& operator=(Process&& other) noexcept {
    std::swap(id_, other.id_);
    std::swap(exit_code_, other.exit_code_);
    return *this;
  }
  ~Process();

  /// The exit code, or nothing while the program runs. Ended by a signal, a
  /// program has 128 and the signal's number.
  base::Result<std::optional<int>> exit_code();
  /// Waits for the end.
  base::Result<int> wait();
  /// Becomes readable at the end: for whoever waits for other things, too.
  base::Result<Descriptor> end_signal() const;
  /// Ends the program at once; wait() still tells its code.
  void kill();

  pid_t id() const { return id_; }

 private:
  base::Result<std::optional<int>> ask(int flags);

  pid_t id_ = 0;
  std::optional<int> exit_code_;
};

}  // namespace platform
