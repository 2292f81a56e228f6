// Notices when the other side takes nothing of what is sent to it. The time counts anew whenever
// bytes move: a long paste over a slow line is no reason to hang up.
#pragma once
#include <chrono>
#include <cstddef>
#include <optional>

#include "base/channel.h"  // base::Instant

namespace headless {

class StallWatch {
 public:
  explicit StallWatch(std::chrono::milliseconds limit) : limit_(limit) {}

  /// To be called after each try to send: how many bytes waited before it, and how many are left.
  void note(size_t before, size_t left, base::Instant now) {
    if (left == 0) {
      since_.reset();
    } else if (!since_ || left < before) {
      since_ = now;
    }
  }

  /// When it is a stall unless bytes move; none while nothing waits.
  std::optional<base::Instant> deadline() const {
    return since_ ? std::optional(*since_ + limit_) : std::nullopt;
  }
  bool is_over(base::Instant now) const { return since_ && now >= *since_ + limit_; }

 private:
  std::chrono::milliseconds limit_;
  std::optional<base::Instant> since_;
};

}  // namespace headless
