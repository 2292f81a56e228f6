// Follows the telemetry of one pane through the messages of its brain.
#pragma once
#include <memory>
#include <optional>

#include "mux_proto/telemetry_tracker.h"

namespace headless {

class TelemetryFeed {
 public:
  /// Takes the pane's "telemetry" as the brain has just sent it; null where it has none.
  void follow(const json::Value* member, base::Instant now);

  /// The last record was refused for the sake of an older one. It may be taken
  /// as soon as that has outlived its time: try again now and then.
  bool is_waiting() const { return refused_.has_value(); }
  void try_again(base::Instant now);

  /// Nothing that is known counts as current any more.
  void expire(base::Instant now);

  /// Null before the first valid record. Never changes once it was given out.
  const std::shared_ptr<const mux_proto::TelemetryTracker>& tracker() const { return tracker_; }

 private:
  void merge(mux_proto::Telemetry record, base::Instant now);

  std::shared_ptr<const mux_proto::TelemetryTracker> tracker_;
  std::optional<mux_proto::Telemetry> refused_;
  base::Instant refused_at_;
};

}  // namespace headless
