// The clock marks by which windows and the thread that follows the screen's
// refresh agree on when a frame is worth drawing. One set for the process.
#pragma once
#include <atomic>
#include <cstdint>
#include <optional>

#include "vantor/platform/dispatcher.h"

namespace vantor {

/// A moment that one thread writes and others read; "never" at first.
class TimeMark {
 public:
  void set(Instant time) { time_.store(time, std::memory_order_relaxed); }
  std::optional<Instant> get() const {
    Instant time = time_.load(std::memory_order_relaxed);
    return time == never ? std::nullopt : std::optional(time);
  }

 private:
  static constexpr Instant never = Instant::min();
  std::atomic<Instant> time_ = never;
};

struct FramePacing {
  /// The screen's refresh interval; 0 while it isn't known.
  std::atomic<uint64_t> vsync_interval_us = 0;
  TimeMark last_vsync;
  TimeMark last_input;
  TimeMark last_frame;
  /// Somebody wants a frame soon. The refresh thread takes it back.
  std::atomic<bool> activity = false;
  /// Frames come at whole multiples of the refresh interval.
  std::atomic<bool> follow_refresh = false;

  std::optional<Duration> vsync_interval() const;
};

extern FramePacing frame_pacing;

/// At most this many frames a second, from 1 to 100.
void set_frame_rate_cap(uint32_t frames_per_second);

/// The wanted time from one frame to the next on a screen with this refresh interval.
Duration paced_frame_interval(std::optional<Duration> refresh_interval);

}  // namespace vantor
