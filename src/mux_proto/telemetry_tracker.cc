/*
 * Keeps the last reading of each metric and the last task of one reporter, and judges what is
 * still current. A merge checks the whole record before it changes anything, so a refused record
 * leaves no trace. A value is shown while it has its fresh mark, meaning the latest accepted
 * record carried it, and while its age is below its time to live. Values that lose the mark stay
 * held, and as long as they live their sequence numbers still refuse older ones.
 */
#include "mux_proto/telemetry_tracker.h"

#include <algorithm>
#include <chrono>
#include <concepts>
#include <utility>

namespace mux_proto {

template <class T>
uint64_t TelemetryTracker::Held<T>::age_at(base::Instant now) const {
  // A clock that went back says nothing about the age, so the value counts as old.
  auto passed = std::chrono::floor<std::chrono::milliseconds>(now - received).count();
  // Rounding down turns even a fraction of a millisecond backwards into -1, where truncation would
  // give 0 and hide it.
  return add_ages(value.stamp.age_ms, passed < 0 ? largest_exact : static_cast<uint64_t>(passed));
}

template <class T>
bool TelemetryTracker::Held<T>::precedes(const T& next, base::Instant now) const {
  if (!is_alive(now)) return true;
  bool same_run = value.source == next.source && value.stamp.epoch == next.stamp.epoch;
  return same_run && value.stamp.sequence <= next.stamp.sequence;
}

template <class T>
bool TelemetryTracker::Held<T>::take(const T& next, base::Instant now) {
  bool is_newer = !is_alive(now) || value.stamp.sequence < next.stamp.sequence;
  if (is_newer) {
    *this = Held(next, now);
    return true;
  }
  // The same value again. Only its age can tell something new.
  bool is_older = next.stamp.age_ms > age_at(now);
  if (is_older) {
    // Age and arrival change together, because age_at() counts from the arrival. Held at 100 ms,
    // 50 ms later a repeat that says 120 is below 150 and ignored, while 5,000 is taken.
    value.stamp.age_ms = next.stamp.age_ms;
    received = now;
  }
  // The exchange stands first so that the mark is set in either case.
  return !std::exchange(fresh, true) || is_older;
}

std::optional<TelemetryTracker> TelemetryTracker::start(const Telemetry& record,
                                                        base::Instant now) {
  if (!record.is_valid()) return {};
  TelemetryTracker tracker;
  tracker.identity_ = record.identity;
  for (const Reading& reading : record.readings) tracker.readings_.emplace_back(reading, now);
  if (record.task) tracker.task_.emplace(*record.task, now);
  return tracker;
}

TelemetryTracker::Held<Reading>* TelemetryTracker::find(ReadingMetric metric) {
  auto found =
      std::ranges::find(readings_, metric, [](const auto& held) { return held.value.metric; });
  return found == readings_.end() ? nullptr : &*found;
}

bool TelemetryTracker::merge(const Telemetry& record, base::Instant now) {
  if (!record.is_valid() || record.identity != identity_) return false;
  for (const Reading& reading : record.readings) {
    Held<Reading>* held = find(reading.metric);
    if (held && !held->precedes(reading, now)) return false;
  }
  if (record.task && task_ && !task_->precedes(*record.task, now)) return false;

  bool changed = false;
  for (Held<Reading>& held : readings_) {
    bool is_gone = std::ranges::find(record.readings, held.value.metric, &Reading::metric) ==
                   record.readings.end();
    // The right side of |= runs in any case, so the mark is cleared even when something has
    // already changed.
    if (is_gone) changed |= std::exchange(held.fresh, false);
  }
  if (task_ && !record.task) changed |= std::exchange(task_->fresh, false);

  for (const Reading& reading : record.readings) {
    // Looked up again for each reading, because emplace_back may move the vector's items and leave
    // earlier pointers dangling.
    if (Held<Reading>* held = find(reading.metric)) {
      changed |= held->take(reading, now);
    } else {
      readings_.emplace_back(reading, now);
      changed = true;
    }
  }
  if (record.task && task_) {
    changed |= task_->take(*record.task, now);
  } else if (record.task) {
    task_.emplace(*record.task, now);
    changed = true;
  }
  return changed;
}

void TelemetryTracker::clear_fresh() {
  for (Held<Reading>& held : readings_) held.fresh = false;
  if (task_) task_->fresh = false;
}

void TelemetryTracker::expire(base::Instant now) {
  auto expire = [&](auto& held) {
    // The larger of the two, so an age never shrinks: 5,000 of 10,000 becomes 10,000, which is no
    // longer below the limit, and 12,000 stays.
    held.value.stamp.age_ms = std::max(held.age_at(now), held.value.stamp.ttl_ms);
    held.received = now;
  };
  for (Held<Reading>& held : readings_) expire(held);
  if (task_) expire(*task_);
}

std::optional<Telemetry> TelemetryTracker::fresh_at(base::Instant now) const {
  Telemetry view{.identity = identity_};
  auto aged = [&](const auto& held) {
    auto value = held.value;
    value.stamp.age_ms = held.age_at(now);
    return value;
  };
  for (const Held<Reading>& held : readings_) {
    if (held.fresh && held.is_alive(now)) view.readings.push_back(aged(held));
  }
  if (task_ && task_->fresh && task_->is_alive(now)) view.task = aged(*task_);
  if (view.readings.empty() && !view.task) return {};
  return view;
}

}  // namespace mux_proto
