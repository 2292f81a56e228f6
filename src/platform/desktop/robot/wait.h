// Lets a test's windows live until something has come about.
#pragma once
#include <chrono>
#include <functional>

namespace platform::robot {

/// Handles messages until `done`; false when that takes too long.
bool wait(const std::function<bool()>& done,
          std::chrono::nanoseconds at_most = std::chrono::seconds(10));

/// Lets everything arrive that is under way.
void settle();

}  // namespace platform::robot
