// The small frames that a connection owes its brain: credit for output, answers
// to pings, and pings of its own. Whoever writes next takes them along.
#pragma once
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"  // base::Instant

namespace headless {

/// How long a ping took, and how much of that passed before it was written. The
/// way there and back lies between the bounds: nobody knows when within the write
/// the ping left.
struct RoundTrip {
  base::Instant::duration local_queue{};
  base::Instant::duration lower{};
  base::Instant::duration upper{};

  /// Writes it to the trace log.
  void trace() const;
};

/// Any thread may use it.
class ControlMailbox {
 public:
  // Adding gives the reason why the connection must end, or null.
  const char* add_credit(uint32_t stream, uint32_t bytes);
  const char* add_pong(std::string_view payload);

  /// Asks for a ping, unless one is out and nothing came since: `signs_of_life` counts
  /// what comes. False when nothing needs to be written.
  bool add_ping(base::Instant now, uint64_t signs_of_life);

  struct Batch {
    /// The ping that the batch holds.
    std::optional<uint64_t> ping;
    /// More is waiting.
    bool more = false;
  };
  /// Appends the next frames to `out`: a ping that is still needed, then answers
  /// and credit, about 64 KiB at most.
  Batch take(std::string& out, base::Instant now, uint64_t signs_of_life);
  /// The same for the ping alone, and gives its number.
  std::optional<uint64_t> take_ping(std::string& out, base::Instant now, uint64_t signs_of_life);

  /// The write that carried a ping is done; `drained` is when the link is expected
  /// to have passed it on. Gives the round trip if the answer was faster.
  std::optional<RoundTrip> ping_written(uint64_t ping, base::Instant now, base::Instant drained);
  /// The answer to a ping came.
  std::optional<RoundTrip> pong_received(std::string_view payload, base::Instant now);

  /// Since when the brain owes a sign of life; none when it doesn't. A ping that
  /// is still waiting to be written counts from when the link was free for it.
  std::optional<base::Instant> silent_since(base::Instant drained, uint64_t signs_of_life) const;

 private:
  struct Credit {
    uint32_t stream = 0;
    uint32_t bytes = 0;
  };

  /// The latest ping.
  struct Ping {
    enum class Step { Queued, Writing, Written };
    Step step = Step::Queued;
    uint64_t number = 0;
    uint64_t signs_before = 0;
    base::Instant queued;
    base::Instant write_started;
    base::Instant write_finished;
    base::Instant drained;
    std::optional<base::Instant> answered;

    std::optional<RoundTrip> round_trip() const;
  };

  bool is_full() const;

  mutable std::mutex lock_;
  std::vector<Credit> credits_;  // one a stream
  std::vector<std::string> pongs_;
  size_t pong_bytes_ = 0;
  uint64_t pings_ = 0;
  std::optional<Ping> ping_;
};

}  // namespace headless
