/*
 * Turns the frame rate cap and the screen's refresh interval into the wanted time between frames,
 * using state shared by the whole process.
 */
#include "vantor/platform/frame_pacing.h"

#include <algorithm>

namespace vantor {

using namespace std::chrono_literals;

namespace {

std::atomic<uint32_t> frame_rate_cap = 100;

}  // namespace

FramePacing frame_pacing;

std::optional<Duration> FramePacing::vsync_interval() const {
  uint64_t interval = vsync_interval_us.load(std::memory_order_relaxed);
  if (interval == 0) return std::nullopt;
  return std::chrono::microseconds(interval);
}

void set_frame_rate_cap(uint32_t frames_per_second) {
  // Zero becomes 1, as the interval is found by dividing by the cap.
  frame_rate_cap = std::clamp(frames_per_second, 1u, 100u);
}

Duration paced_frame_interval(std::optional<Duration> refresh_interval) {
  constexpr int64_t second = Duration(1s).count();
  int64_t cap = frame_rate_cap;
  Duration capped((second + cap - 1) / cap);
  if (!frame_pacing.follow_refresh) return capped;
  if (!refresh_interval || *refresh_interval <= 0ns) return std::min<Duration>(capped, 10ms);
  // The whole refreshes that fit into 20 ms, at least one: 7 ms gives 2, 25 ms gives 1.
  int64_t multiple = std::max<int64_t>(1, Duration(20ms) / *refresh_interval);
  return std::min(capped, *refresh_interval * multiple);
}

}  // namespace vantor
