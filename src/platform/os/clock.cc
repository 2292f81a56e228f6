#include "platform/os/clock.h"

#include <thread>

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

const Clock& system_clock() {
  static constinit Clock clock;
  return clock;
}

}  // namespace platform
