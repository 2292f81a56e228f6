// When a test begins that tells the time itself. It is late enough for times before it.
#pragma once
#include <chrono>

namespace testing {

inline constexpr std::chrono::steady_clock::time_point start{std::chrono::hours(1)};

}  // namespace testing
