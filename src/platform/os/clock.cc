#include "platform/os/clock.h"

#include <thread>

#include "platform/os/wait.h"

namespace platform {

base::Instant Clock::now() const {
  return base::Instant::clock::now();
}
Clock::Time Clock::time() const {
  return std::chrono::system_clock::now();
}
void Clock::sleep(std::chrono::nanoseconds duration) const {
  std::this_thread::sleep_for(duration);
}

void Clock::sleep_unless(const Wake& woken, std::chrono::nanoseconds duration) const {
  auto waited = wait_for(woken.descriptor(), Want::Read, base::Instant::clock::now() + duration);
  if (!waited) sleep(duration);
}

const Clock& system_clock() {
  static constinit Clock clock;
  return clock;
}

}  // namespace platform
