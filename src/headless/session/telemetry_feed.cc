/*
 * Keeps a pane's telemetry in an immutable tracker and puts a changed copy in its place, so a
 * reader who holds the old pointer sees no change. follow() starts a tracker for a new identity
 * and otherwise merges; merge() keeps a record that was not taken, and try_again() offers it once
 * more. Call try_again() while is_waiting() is true, since it takes the kept record without a
 * check.
 */
#include "headless/session/telemetry_feed.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace headless {

using mux_proto::Reading;
using mux_proto::Telemetry;
using mux_proto::TelemetryTracker;

/// Did the tracker take the record? Then its readings and its task are current.
static bool holds(const TelemetryTracker& tracker, const Telemetry& record, base::Instant now) {
  auto current = tracker.fresh_at(now);
  if (!current) return false;
  auto is_same = [](const mux_proto::Stamp& a, const mux_proto::Stamp& b) {
    return a.epoch == b.epoch && a.sequence == b.sequence;
  };
  bool has_readings = std::ranges::all_of(record.readings, [&](const Reading& reading) {
    auto held = std::ranges::find(current->readings, reading.metric, &Reading::metric);
    return held != current->readings.end() && is_same(held->stamp, reading.stamp);
  });
  bool has_task =
      !record.task || (current->task && is_same(current->task->stamp, record.task->stamp));
  return has_readings && has_task;
}

void TelemetryFeed::follow(const json::Value* member, base::Instant now) {
  // A newer message replaces whatever was still waiting, even when it has no valid record.
  refused_.reset();
  auto record = member ? mux_proto::read_pane_telemetry(*member) : std::nullopt;
  if (record && (!tracker_ || tracker_->identity() != record->identity)) {
    tracker_ = std::make_shared<const TelemetryTracker>(*TelemetryTracker::start(*record, now));
  } else if (record) {
    merge(std::move(*record), now);
  } else if (tracker_) {
    auto silent = std::make_shared<TelemetryTracker>(*tracker_);
    silent->clear_fresh();
    tracker_ = std::move(silent);
  }
}

void TelemetryFeed::try_again(base::Instant now) {
  Telemetry record = *std::exchange(refused_, std::nullopt);
  // The time spent waiting counts towards the record's age: refused at 1000 ms and tried at 3500
  // ms, it gets 2500 ms older. A second refusal sets refused_at_ anew, so no time is added twice.
  record.add_age(std::chrono::floor<std::chrono::milliseconds>(now - refused_at_).count());
  merge(std::move(record), now);
}

void TelemetryFeed::merge(Telemetry record, base::Instant now) {
  auto next = std::make_shared<TelemetryTracker>(*tracker_);
  // merge() may return false for a record whose stamps are in the tracker already. holds() tells
  // that case from a refusal, so such a record does not wait.
  if (next->merge(record, now) || holds(*next, record, now)) {
    tracker_ = std::move(next);
  } else {
    refused_ = std::move(record);
    refused_at_ = now;
  }
}

void TelemetryFeed::expire(base::Instant now) {
  refused_.reset();
  if (!tracker_) return;
  auto old = std::make_shared<TelemetryTracker>(*tracker_);
  old->expire(now);
  tracker_ = std::move(old);
}

}  // namespace headless
