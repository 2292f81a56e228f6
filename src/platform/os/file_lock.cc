/*
 * Retries an exclusive lock until a deadline that is looked at only after a failed try, so a
 * patience of zero still makes one attempt.
 */
#include "platform/os/file_lock.h"

#include <cerrno>

namespace platform {

base::Result<> lock_within(const File& file, std::chrono::milliseconds patience,
                           std::chrono::milliseconds pause, const Clock& clock) {
  base::Instant give_up = clock.now() + patience;
  while (!TRY(disk().lock(file, Lock::Exclusive))) {
    if (clock.now() >= give_up) return std::unexpected(base::system_error(EWOULDBLOCK));
    clock.sleep(pause);
  }
  return {};
}

}  // namespace platform
