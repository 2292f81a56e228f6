// The telemetry of one pane over time: newer records are merged in, and what is
// current can be asked for at any instant.
#pragma once
#include <optional>
#include <vector>

#include "base/channel.h"  // base::Instant
#include "mux_proto/telemetry.h"

namespace mux_proto {

class TelemetryTracker {
 public:
  /// None for a record that isn't valid.
  static std::optional<TelemetryTracker> start(const Telemetry& record, base::Instant now);

  const Identity& identity() const { return identity_; }

  /// Takes a newer record of the same reporter in, whole or not at all. True when
  /// something changed. Numbers must grow within a run of the reporter; what has
  /// outlived its time doesn't count, so a reporter that starts again is heard again.
  bool merge(const Telemetry& record, base::Instant now);
  /// The pane reports nothing now. What is held stays, for comparison, but is no
  /// longer current.
  void clear_fresh();
  /// Makes everything held outlive its time.
  void expire(base::Instant now);

  /// The current readings and task, with their ages at that instant; none when
  /// there is neither.
  std::optional<Telemetry> fresh_at(base::Instant now) const;

 private:
  /// A reading or the task as it last came.
  template <class T>
  struct Held {
    Held(T value, base::Instant received) : value(std::move(value)), received(received) {}

    T value;
    base::Instant received;
    /// Was it in the latest record?
    bool fresh = true;

    uint64_t age_at(base::Instant now) const;
    bool is_alive(base::Instant now) const { return age_at(now) < value.stamp.ttl_ms; }
    /// May `next` follow this value?
    bool precedes(const T& next, base::Instant now) const;
    /// True when something changed.
    bool take(const T& next, base::Instant now);
  };

  Held<Reading>* find(ReadingMetric metric);

  Identity identity_;
  std::vector<Held<Reading>> readings_;
  std::optional<Held<Task>> task_;
};

}  // namespace mux_proto
