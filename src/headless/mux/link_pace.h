// How far a link has got with what was written to it. A write returns when the
// system took the bytes, which may be long before a slow link has passed them on;
// the estimate keeps a link that is only busy from being taken for a dead one.
#pragma once
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>

#include "base/channel.h"  // base::Instant

namespace headless {

/// Written to under the connection's writer lock, read by any thread.
class LinkPace {
 public:
  /// `rate` in bytes a second; `cap` is the most that can be on its way.
  LinkPace(uint64_t rate, uint64_t cap) : rate_(std::max<uint64_t>(rate, 1)), cap_(cap) {}

  void write_starts(size_t bytes, base::Instant now) {
    deadline_ = std::max(now, drained()) + time_for(bytes);
    is_writing_ = true;
  }
  void write_ends(size_t bytes, base::Instant now) {
    base::Instant busy_until = std::max(now, drained()) + time_for(bytes);
    drained_ = std::min(busy_until, now + time_for(cap_));
    is_writing_ = false;
  }

  /// When everything written so far should have left.
  base::Instant drained() const { return drained_; }
  /// When the write in progress should have ended; none without one.
  std::optional<base::Instant> write_deadline() const {
    if (!is_writing_) return {};
    return deadline_;
  }

 private:
  base::Instant::duration time_for(uint64_t bytes) const {
    return std::chrono::microseconds(bytes * 1'000'000 / rate_);
  }

  const uint64_t rate_;
  const uint64_t cap_;
  std::atomic<base::Instant> drained_{};
  std::atomic<base::Instant> deadline_{};
  std::atomic<bool> is_writing_ = false;
};

}  // namespace headless
