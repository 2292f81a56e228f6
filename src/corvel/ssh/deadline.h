// How long a conversation over SSH may take, and who calls it off.
#pragma once
#include "base/instant.h"
#include "base/result.h"
#include "platform/os/wait.h"

namespace corvel {

struct SshDeadline {
  base::Instant deadline;
  /// Set by another thread that wants the result no more. It stays set.
  const platform::Wake* cancel = nullptr;

  /// "SSH: операция отменена" or "SSH: истекло время ожидания", once it is so.
  base::Result<> check() const;
  /// Waits for the descriptor at most for so long; the errors are the same.
  base::Result<> await(const platform::Descriptor& descriptor, platform::Want want) const;
};

}  // namespace corvel
