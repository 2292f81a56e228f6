// Waiting for a descriptor, with a deadline and a way to be called off from
// another thread.
#pragma once
#include <optional>

#include "base/channel.h"
#include "platform/os/descriptor.h"

namespace platform {

/// A flag that any thread may set and that a wait on descriptors sees.
class Wake {
 public:
  static base::Result<Wake> create();

  void set() const;
  /// Clears the flag and tells whether it was set.
  bool take() const;
  const Descriptor& descriptor() const { return flag_; }

 private:
  explicit Wake(Descriptor flag) : flag_(std::move(flag)) {}
  Descriptor flag_;
};

enum class Want { Read, Write, Either };
/// `Ended`: the other side is gone or the descriptor failed, with nothing left to read.
enum class Waited { Ready, Ended, TimedOut, Woken };

/// Waits until reading or writing gets on without waiting, `wake` is set or the
/// deadline passes. Without a deadline it waits for as long as it takes.
base::Result<Waited> wait_for(const Descriptor& descriptor, Want want,
                              std::optional<base::Instant> deadline = {},
                              const Wake* wake = nullptr);

/// What is left until a deadline in whole milliseconds, rounded up, as poll()
/// takes it; -1 without a deadline.
int poll_timeout(std::optional<base::Instant> deadline);

}  // namespace platform
