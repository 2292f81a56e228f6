// Frames at an even rate, for the test stand.
#pragma once
#include "platform/os/clock.h"
#include "vantor/platform/stand_present.h"

namespace vantor {

/// When the next frame is to be shown. Each call takes the next place in the rate.
Instant next_present_time(StandPresent& stand, Instant now);

/// Returns when it is time, where the stand wants that: exact to well below a millisecond.
void wait_for_present_time(StandPresent& stand,
                           const platform::Clock& clock = platform::system_clock());

}  // namespace vantor
