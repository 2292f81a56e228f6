// How long an operation on a connection may take, and who calls it off.
#pragma once
#include <optional>

#include "platform/os/wait.h"

namespace platform {

struct Patience {
  /// None: as long as it takes.
  std::optional<base::Instant> deadline;
  /// Set by another thread that wants the result no more. It stays set, so that everything
  /// that follows is called off, too.
  const Wake* cancel = nullptr;
};

/// Waits until reading or writing may get on. The error is "timed out" once the deadline has
/// passed and "interrupted" when it was called off.
base::Result<> await(const Descriptor& descriptor, Want want, const Patience& patience);

}  // namespace platform
