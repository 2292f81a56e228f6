// Time, for code that waits or compares ages. It takes a `const Clock&`, and a
// test hands it one that it moves:
//
//   ManualClock clock;
//   EXPECT_FALSE(lock_with_retries(path, clock));   // sleeps without waiting
#pragma once
#include <atomic>
#include <chrono>

#include "base/channel.h"

namespace platform {

class Wake;

/// The system's clocks.
class Clock {
 public:
  using Time = std::chrono::sys_time<std::chrono::nanoseconds>;

  constexpr Clock() = default;
  virtual ~Clock() = default;

  /// Never goes back; for deadlines and durations.
  virtual base::Instant now() const;
  /// The date and time of day, which the user may set back.
  virtual Time time() const;
  virtual void sleep(std::chrono::nanoseconds duration) const;
  /// The same, but no longer than until the flag is set. It stays set.
  virtual void sleep_unless(const Wake& woken, std::chrono::nanoseconds duration) const;
};

const Clock& system_clock();

/// Stands still until it is moved; sleeping moves it. Any thread may use it.
class ManualClock : public Clock {
 public:
  base::Instant now() const override { return base::Instant(passed()); }
  Time time() const override { return start + passed(); }
  void sleep(std::chrono::nanoseconds duration) const override { advance(duration); }
  void sleep_unless(const Wake&, std::chrono::nanoseconds duration) const override {
    advance(duration);
  }

  void advance(std::chrono::nanoseconds duration) const { passed_ += duration.count(); }

  static constexpr Time start{std::chrono::sys_days(std::chrono::year(2026) / 3 / 7)};

 private:
  std::chrono::nanoseconds passed() const { return std::chrono::nanoseconds(passed_); }

  // Not 0, which stands for "never" in many places.
  mutable std::atomic<int64_t> passed_ = std::chrono::nanoseconds(std::chrono::hours(1)).count();
};

}  // namespace platform
