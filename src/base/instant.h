// A point in time that no change of the clock moves: for deadlines and durations.
#pragma once
#include <chrono>

namespace base {

using Instant = std::chrono::steady_clock::time_point;

}  // namespace base
