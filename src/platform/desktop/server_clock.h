// When events came up, on this machine's clock. The X server counts milliseconds on its own, which
// is the same one only if it runs here. Most events arrive at once, so the one that took the least
// time tells how far apart the clocks are, and what waited longer keeps its age: for a program that
// was stopped.
#pragma once
#include <cstdint>
#include <optional>

namespace platform {

class ServerClock {
 public:
  /// `told` is the server's time of an event that arrives `now`. Both wrap around.
  uint32_t local_time(uint32_t told, uint32_t now) {
    const auto behind = static_cast<int32_t>(now - told);
    // Clocks drift apart, by less than a thousandth.
    const auto drift = static_cast<int32_t>((now - compared_at_) / 1000);
    if (behind_ && behind > *behind_ + drift) return told + static_cast<uint32_t>(*behind_ + drift);
    behind_ = behind;
    compared_at_ = now;
    return now;
  }

 private:
  std::optional<int32_t> behind_;
  uint32_t compared_at_ = 0;
};

}  // namespace platform
