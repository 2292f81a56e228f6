// When events came up, on this machine's clock. The X server counts milliseconds on its own, which
// is the same one only if it runs here. Most events arrive at once, so the one that took the least
// time tells how far apart the clocks are, and what waited longer keeps its age: for a program that
// was stopped.
//
// The server's clock stands still while its machine sleeps: then all that follows would seem to
// have waited. But each event says which of our requests the server had read by then, and is no
// older than that:
//
//   if (clock.mark(next_request, now)) send_it();  // with what the user gets to see
#pragma once
#include <array>
#include <cstdint>
#include <optional>

namespace platform {

class ServerClock {
 public:
  /// Is the request with this number to be sent `now`, as a mark? Once a second is enough.
  bool mark(uint64_t request, uint32_t now) {
    if (marks_[0].request && now - marks_[0].sent_at < longest_delay) return false;
    marks_ = {Mark{request, now}, marks_[0]};
    return true;
  }

  /// `told` is the server's time of an event that arrives `now`; both wrap around. `read` is the
  /// last request that the server had read by then, or 0.
  uint32_t local_time(uint32_t told, uint32_t now, uint64_t read = 0) {
    const auto behind = static_cast<int32_t>(now - told);
    // Clocks drift apart, by less than a thousandth.
    const auto drift = static_cast<int32_t>((now - compared_at_) / 1000);
    if (behind_ && behind > *behind_ + drift) {
      const uint32_t time = told + static_cast<uint32_t>(*behind_ + drift);
      if (!is_before_mark(time, read)) return time;
    }
    behind_ = behind;
    compared_at_ = now;
    return now;
  }

 private:
  /// A busy server may read requests before it tells of a key.
  static constexpr uint32_t longest_delay = 1000;

  struct Mark {
    uint64_t request = 0;
    uint32_t sent_at = 0;
  };

  bool is_before_mark(uint32_t time, uint64_t read) const {
    for (const Mark& mark : marks_) {
      if (!mark.request || mark.request > read) continue;
      return static_cast<int32_t>(mark.sent_at - time) > int32_t{longest_delay};
    }
    return false;
  }

  std::optional<int32_t> behind_;
  uint32_t compared_at_ = 0;
  /// The last two: a key may have been pressed while the last one was on its way.
  std::array<Mark, 2> marks_;
};

}  // namespace platform
