/*
 * Places frames on a grid of ticks counted from the stand's start, and waits for the place taken.
 */
#include "vantor/render/present_pacing.h"

#include <algorithm>

namespace vantor {

using namespace std::chrono_literals;

Instant next_present_time(StandPresent& stand, Instant now) {
  constexpr Duration period{1'000'000'000 / StandPresent::rate};
  std::lock_guard held(stand.lock);
  // Rounds up to a tick that isn't before `now`: 2.3 periods after the start gives 3. next_tick
  // keeps two calls from getting the same one.
  int64_t begun = (now - stand.start + period - 1ns) / period;
  uint64_t tick = std::max(static_cast<uint64_t>(std::max<int64_t>(begun, 0)), stand.next_tick);
  stand.next_tick = tick + 1;
  Instant time = stand.start + static_cast<int64_t>(tick) * period;
  // After a late frame the next tick may be very near; this keeps nine tenths of a period between
  // them.
  if (stand.last_present) time = std::max(time, *stand.last_present + period * 9 / 10);
  return time;
}

void wait_for_present_time(StandPresent& stand, const platform::Clock& clock) {
  if (!stand.pacing) return;
  Instant time = next_present_time(stand, clock.now());
  // Sleeping may take longer than asked: the last stretch is waited out.
  if (Duration left = time - clock.now(); left > 2ms) clock.sleep(left - 2ms);
  while (clock.now() < time) clock.sleep(0ns);
}

}  // namespace vantor
