/*
 * Waits with one poll() on both the descriptor and an eventfd that serves as the wake flag. set()
 * makes the flag readable, which ends a wait under way or the next one; it stays set until take()
 * reads it. Each round works out the time left from the deadline, so signals don't lengthen the
 * wait.
 */
#include "platform/os/wait.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <limits>

namespace platform {

using base::Result;

Result<Wake> Wake::create() {
  Descriptor flag(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!flag) return last_failure();
  return Wake(std::move(flag));
}

void Wake::set() const {
  // Fails only when the flag has been set some 2^64 times without a clear.
  uint64_t one = 1;
  (void)!write(flag_.number(), &one, sizeof one);
}

bool Wake::take() const {
  uint64_t count;
  // One read resets the counter, so several set() calls before it count as one.
  return read(flag_.number(), &count, sizeof count) > 0;
}

int poll_timeout(std::optional<base::Instant> deadline) {
  if (!deadline) return -1;
  // Rounded down, 0.4 ms would become 0 and the wait would end early; rounded up it is 1.
  auto left =
      std::chrono::ceil<std::chrono::milliseconds>(*deadline - base::Instant::clock::now()).count();
  return static_cast<int>(std::clamp<int64_t>(left, 0, std::numeric_limits<int>::max()));
}

Result<Waited> wait_for(const Descriptor& descriptor, Want want,
                        std::optional<base::Instant> deadline, const Wake* wake) {
  short wanted = want == Want::Read ? POLLIN : want == Want::Write ? POLLOUT : POLLIN | POLLOUT;
  // poll() skips an entry with a negative descriptor and leaves its revents at 0.
  pollfd entries[] = {{descriptor.number(), wanted, 0},
                      {wake ? wake->descriptor().number() : -1, POLLIN, 0}};
  while (true) {
    int timeout = poll_timeout(deadline);
    int count = poll(entries, 2, timeout);
    if (count < 0 && errno != EINTR) return last_failure();
    if (count > 0 && entries[1].revents) return Waited::Woken;
    if (count > 0) return entries[0].revents & wanted ? Waited::Ready : Waited::Ended;
    // A timeout of the greatest int, about 24.8 days, may have been cut short, so the loop looks
    // at the deadline again.
    if (count == 0 && timeout != std::numeric_limits<int>::max()) return Waited::TimedOut;
  }
}

}  // namespace platform
