// One end of a pipe to another process. A read or write that waits in one
// thread is called off from another:
//
//   Canceller canceller = output.canceller();
//   ... a thread reads from `output` ...
//   canceller.cancel();   // the read fails, and so does every later one
#pragma once
#include <atomic>
#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include "platform/os/wait.h"

namespace platform {

class Canceller {
 public:
  void cancel() const;

 private:
  friend class Pipe;
  struct State {
    explicit State(Wake wake) : wake(std::move(wake)) {}
    Wake wake;
    std::atomic<bool> cancelled = false;
  };
  explicit Canceller(std::shared_ptr<State> state) : state_(std::move(state)) {}
  std::shared_ptr<State> state_;
};

class Pipe {
 public:
  /// Takes this process's end. Only a non-blocking one can be cancelled.
  static base::Result<Pipe> create(Descriptor end);

  /// The bytes that are there, waiting for the first; 0 at the end. "Connection
  /// aborted" once cancelled.
  base::Result<size_t> read(std::span<char> buffer) const;
  /// "Broken pipe" when nobody reads any more.
  base::Result<> write_all(std::string_view bytes) const;

  Canceller canceller() const { return canceller_; }
  const Descriptor& descriptor() const { return end_; }

 private:
  Pipe(Descriptor end, Canceller canceller)
      : end_(std::move(end)), canceller_(std::move(canceller)) {}
  base::Result<> wait(Want want) const;

  Descriptor end_;
  Canceller canceller_;
};

/// This process's own standard input (0), output (1) or error (2). Calls on it
/// can't be cancelled: its other holders would notice.
base::Result<Pipe> standard_stream(int number);

}  // namespace platform
