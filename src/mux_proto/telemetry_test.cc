/*
 * Checks that a telemetry record is read or refused as a whole, and how a tracker merges records
 * and ages them. Apart from the JSON test, the tests vary one small record, whose input-token
 * reading is 100 ms old and lives 10,000 ms. Instants are passed in as start plus or minus some
 * milliseconds, so no test waits. In the tracker tests the order of calls matters, since a merge
 * leaves state that later expectations look at.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <functional>

#include "base/json/parse.h"
#include "base/json/write.h"
#include "mux_proto/telemetry_tracker.h"
#include "testing/moment.h"

namespace mux_proto {
namespace {

using std::chrono::milliseconds;
using ::testing::start;

const std::string id = "0123456789abcdef";

// With an age of 100 and 10,000 ms to live, a value received at start is alive up to start + 9,899
// ms and dead at start + 9,900, since its age must stay below its time to live.
Stamp stamp(uint64_t sequence = 1) {
  return {.epoch = id, .sequence = sequence, .age_ms = 100, .ttl_ms = 10'000};
}

// While a held value is alive, the tracker takes the same sequence as a repeat, so a test that
// wants a new value stored must raise the sequence too.
Reading tokens(uint64_t value, uint64_t sequence = 1) {
  return {ReadingMetric::InputTokens, value, TelemetrySource::CodexRollout, stamp(sequence), {}};
}

Telemetry record(std::vector<Reading> readings) {
  return {.identity = {id, id, id, id, {}, {}}, .readings = std::move(readings)};
}

TEST(Telemetry, ARecordIsReadWholeOrNotAtAll) {
  std::string text =
      R"({"version":1,"identity":{"pane":"0123456789abcdef","session":"0123456789abcdef",)"
      R"("backend":"0123456789abcdef","host":"0123456789abcdef"},"readings":[{"metric":)"
      R"("context_used_bp","value":10000,"source":"codex_rollout","stamp":{"epoch":)"
      R"("0123456789abcdef","sequence":1,"received_unix_ms":2,"age_ms":3,"ttl_ms":4}}],)"
      R"("task":{"phase":"review","source":"explicit_task_event","stamp":["0123456789abcdef",1,)"
      R"(null,2,3,4]}})";
  std::optional<Telemetry> telemetry = read_pane_telemetry(json::parse(text).value());
  ASSERT_TRUE(telemetry);
  EXPECT_EQ(telemetry->readings[0].metric, ReadingMetric::ContextUsedBp);
  EXPECT_EQ(telemetry->task->phase, TaskPhase::Review);
  // Writing the record and reading it back must lose nothing, although the reading's stamp came as
  // an object and the task's as an array.
  EXPECT_EQ(read_pane_telemetry(json::to_value(*telemetry)), telemetry);

  // Each pair spoils one thing in a text that was just read without trouble, so a refusal comes
  // from that change alone. The last one drops the null for the missing measuring time, leaving
  // five items where the stamp's array form has six.
  const std::pair<std::string_view, std::string_view> faults[] = {
      {R"("version":1)", R"("version":2)"},
      {R"("value":10000)", R"("value":10001)"},
      {R"("value":10000)", R"("value":5.0)"},
      {"codex_rollout", "claude_transcript"},
      {"codex_rollout", "Codex_rollout"},
      {R"("phase":"review")", R"("phase":"Review")"},
      {R"("phase":"review")", R"("phase":null)"},
      {R"("host":)", R"("ghost":)"},
      {"null,2,3,4]", "2,3,4]"},
  };
  for (auto [good, bad] : faults) {
    std::string changed = text;
    // A good text that doesn't occur makes find return npos and replace throw, so a pair can't
    // pass by changing nothing.
    changed.replace(changed.find(good), good.size(), bad);
    EXPECT_FALSE(read_pane_telemetry(json::parse(changed).value())) << bad;
  }
  EXPECT_FALSE(read_pane_telemetry(json::Value()));
}

TEST(Telemetry, AnInvalidPartMakesTheRecordInvalid) {
  struct Case {
    const char* name;
    std::function<void(Telemetry&)> change;
    bool valid;
  };
  auto quota = [](TelemetrySource source) {
    return Reading{ReadingMetric::QuotaWeekUsedBp, 1, source, stamp(), {}};
  };
  const Case cases[] = {
      {"as it is", [](Telemetry&) {}, true},
      {"a short id", [](Telemetry& t) { t.identity.host.pop_back(); }, false},
      {"an upper-case id", [](Telemetry& t) { t.identity.profile = "0123456789ABCDEF"; }, false},
      {"a metric twice", [](Telemetry& t) { t.readings.push_back(tokens(2)); }, false},
      {"a metric of a machine",
       [](Telemetry& t) {
         t.readings[0] = {
             ReadingMetric::CpuUsedBp, 1, TelemetrySource::MachineSampler, stamp(), {}};
       },
       false},
      {"a value too large for JSON", [](Telemetry& t) { t.readings[0].value = largest_exact + 1; },
       false},
      {"no time to live", [](Telemetry& t) { t.readings[0].stamp.ttl_ms = 0; }, false},
      {"a day to live", [](Telemetry& t) { t.readings[0].stamp.ttl_ms = 86'400'000; }, true},
      {"more than a day", [](Telemetry& t) { t.readings[0].stamp.ttl_ms = 86'400'001; }, false},
      {"a quota without an account",
       [&](Telemetry& t) { t.readings = {quota(TelemetrySource::CodexQuota)}; }, false},
      {"a quota with one",
       [&](Telemetry& t) {
         t.readings = {quota(TelemetrySource::CodexQuota)};
         t.identity.account = id;
       },
       true},
      {"rate limits need none",
       [&](Telemetry& t) { t.readings = {quota(TelemetrySource::CodexRateLimits)}; }, true},
      {"a task that says nothing", [](Telemetry& t) { t.task = {.stamp = stamp()}; }, false},
      {"a task that is done",
       [](Telemetry& t) { t.task = {.progress_bp = 10'000, .stamp = stamp()}; }, true},
      {"a task that is more than done",
       [](Telemetry& t) { t.task = {.progress_bp = 10'001, .stamp = stamp()}; }, false},
      {"a task from elsewhere",
       [](Telemetry& t) {
         t.task = {
             .phase = TaskPhase::Plan, .source = TelemetrySource::PaneRoster, .stamp = stamp()};
       },
       false},
  };
  for (const Case& c : cases) {
    // Built anew for each case, so one change can't affect the next.
    Telemetry telemetry = record({tokens(1)});
    c.change(telemetry);
    EXPECT_EQ(telemetry.is_valid(), c.valid) << c.name;
  }
}

TEST(TelemetryTracker, ANewerRecordReplacesWhatItCarries) {
  TelemetryTracker tracker = *TelemetryTracker::start(record({tokens(10)}), start);
  Reading output = tokens(5);
  output.metric = ReadingMetric::OutputTokens;
  // Input tokens are replaced in their place and output tokens are appended, so the view below has
  // input tokens first although the record names them last.
  EXPECT_TRUE(tracker.merge(record({output, tokens(20, 2)}), start));
  EXPECT_FALSE(tracker.merge(record({output, tokens(20, 2)}), start));

  Telemetry view = *tracker.fresh_at(start + milliseconds(50));
  ASSERT_EQ(view.readings.size(), 2);
  EXPECT_EQ(view.readings[0].value, 20);
  EXPECT_EQ(view.readings[0].stamp.age_ms, 150);

  // What a record no longer carries is not current, and is again when it returns.
  EXPECT_TRUE(tracker.merge(record({output}), start));
  EXPECT_EQ(tracker.fresh_at(start)->readings.size(), 1);
  // Sequence 2 again, not a higher one: the held value was kept and only gets its fresh mark back,
  // which counts as a change.
  EXPECT_TRUE(tracker.merge(record({output, tokens(20, 2)}), start));
  EXPECT_EQ(tracker.fresh_at(start)->readings.size(), 2);
  tracker.clear_fresh();
  EXPECT_FALSE(tracker.fresh_at(start));
}

TEST(TelemetryTracker, ARecordThatGoesBackIsRefusedWhole) {
  Telemetry first = record({tokens(10, 5)});
  first.task = {.phase = TaskPhase::Plan, .stamp = stamp(5)};
  TelemetryTracker tracker = *TelemetryTracker::start(first, start);

  Telemetry older = record({tokens(20, 4)});
  Telemetry other_run = record({tokens(20, 6)});
  other_run.readings[0].stamp.epoch = "fedcba9876543210";
  Telemetry other_reporter = record({tokens(20, 6)});
  other_reporter.identity.session = "fedcba9876543210";
  // The reading alone would be taken, 6 after 5, but the task goes back from 5 to 4. That the view
  // still equals the first record shows that nothing was stored before the task was judged.
  Telemetry older_task = record({tokens(20, 6)});
  older_task.task = {.phase = TaskPhase::Test, .stamp = stamp(4)};
  for (const Telemetry& refused : {older, other_run, other_reporter, older_task}) {
    EXPECT_FALSE(tracker.merge(refused, start));
    EXPECT_EQ(tracker.fresh_at(start), first);
  }

  // A reporter that starts again is heard once the old values have had their time.
  base::Instant later = start + milliseconds(9'900);
  EXPECT_FALSE(tracker.fresh_at(later));
  EXPECT_TRUE(tracker.merge(other_run, later));
  EXPECT_EQ(tracker.fresh_at(later), other_run);
}

TEST(TelemetryTracker, AgesGrowWithTheClockAndStopAtTheLargestNumber) {
  TelemetryTracker tracker = *TelemetryTracker::start(record({tokens(10)}), start);
  Telemetry again = record({tokens(10)});
  // The sequence is unchanged, but a greater age is news, so the held age goes from 100 to 5,000.
  again.readings[0].stamp.age_ms = 5'000;
  tracker.merge(again, start);
  EXPECT_EQ(tracker.fresh_at(start)->readings[0].stamp.age_ms, 5'000);
  EXPECT_FALSE(tracker.fresh_at(start - milliseconds(1)));

  tracker.expire(start);
  EXPECT_FALSE(tracker.fresh_at(start));
  // Sequence 1 once more: an expired value holds nothing back, so the repeat is taken as new, with
  // its age of 100.
  EXPECT_TRUE(tracker.merge(record({tokens(10)}), start));
  EXPECT_TRUE(tracker.fresh_at(start));

  again.add_age(largest_exact);
  EXPECT_EQ(again.readings[0].stamp.age_ms, largest_exact);
}

}  // namespace
}  // namespace mux_proto
