// A busy brain: 500 panes in 120 tabs, each with an agent that reports all of
// its eight readings.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <chrono>

#include "base/json/parse.h"
#include "headless/session/session_state.h"

namespace headless {
namespace {

// telemetry() picks the source of a reading by the prefix "quota", so a metric renamed here can
// change its source there.
constexpr std::string_view metrics[] = {"context_used_bp",       "input_tokens",
                                        "output_tokens",         "cache_read_tokens",
                                        "cache_write_tokens",    "output_milli_tokens_per_second",
                                        "quota_session_used_bp", "quota_week_used_bp"};

// The sequence serves twice: as the number in the stamp and, modulo 10000, as the value of the
// readings. Sequence 12345 gives the value 2345, and the next sequence changes both.
std::string telemetry(int sequence) {
  std::string readings;
  for (std::string_view metric : metrics) {
    // Doubled braces come out of fmt as single ones. The first argument is the comma, left out
    // while `readings` is still empty, as JSON allows none before the first element.
    readings += fmt::format(
        R"({}{{"metric":"{}","value":{},"source":"{}","stamp":{{"epoch":"0123456789abcdef0123456789abcdef",)"
        R"("sequence":{},"received_unix_ms":1790000000000,"age_ms":5,"ttl_ms":60000}}}})",
        readings.empty() ? "" : ",", metric, sequence % 10000,
        metric.starts_with("quota") ? "codex_rate_limits" : "codex_rollout", sequence);
  }
  return fmt::format(
      R"({{"version":1,"identity":{{"pane":"{0}","session":"{0}","backend":"{0}","host":"{0}"}},)"
      R"("readings":[{1}]}})",
      std::string(32, 'a'), readings);
}

// Panes fill tabs by fours and spaces by twenties, numbered by integer division: pane-250 lies in
// tab-62 and space-12. Twenty is a multiple of four, so no tab spans two spaces.
std::string full_state(int panes) {
  std::string spaces, tabs, pane_list;
  for (int i = 0; i < panes; ++i) {
    if (i % 20 == 0) {
      spaces +=
          fmt::format(R"({}{{"workspace_id":"space-{}","label":"Space","focused":false,"number":1,)"
                      R"("cwd":"/home/user/projects","tokens":{{"branch":"main"}}}})",
                      i ? "," : "", i / 20);
    }
    if (i % 4 == 0) {
      tabs += fmt::format(
          R"({}{{"tab_id":"tab-{}","workspace_id":"space-{}","label":"Tab","number":{}}})",
          i ? "," : "", i / 4, i / 20, i);
    }
    pane_list += fmt::format(
        R"({}{{"pane_id":"pane-{}","terminal_id":"terminal-{}","workspace_id":"space-{}","tab_id":"tab-{}",)"
        R"("focused":false,"label":null,"revision":{},"attention_rev":3,"agent":"codex","agent_status":"working",)"
        R"("agent_session":{{"source":"hook","agent":"codex","kind":"id","value":"0123456789abcdef"}},)"
        R"("telemetry":{},"cwd":"/home/user/projects/server","foreground_cwd":"/home/user/projects/server/src",)"
        R"("at_prompt":true,"terminal_title":"make -j8 everything","title":"Build the server","state_labels":{{}},)"
        R"("tokens":{{"a":"b"}},"letters":{{"own":1,"far":2}},"notes":{{"total":5,"unread":1}},"last_exit":0}})",
        i ? "," : "", i, i, i / 20, i / 4, i * 7, telemetry(1));
  }
  // The state starts at rev 0, so that the first delta of apply_deltas(), with rev 1, follows it
  // without a gap.
  return fmt::format(
      R"({{"instance_uuid":"brain","rev":0,"snapshot":{{"workspaces":[{}],"tabs":[{}],"panes":[{}]}}}})",
      spaces, tabs, pane_list);
}

base::Instant now() {
  return std::chrono::steady_clock::now();
}

void ParseFullState(benchmark::State& state) {
  std::string text = full_state(500);
  json::Value parsed;
  for (auto _ : state) {
    state.PauseTiming();
    // Frees the last tree while the clock stands; otherwise the assignment below would be timed
    // with it.
    parsed = {};
    state.ResumeTiming();
    parsed = json::parse(text).value();
  }
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(ParseFullState)->Unit(benchmark::kMillisecond);

void DecodeFullState(benchmark::State& state) {
  json::Value parsed = json::parse(full_state(500)).value();
  std::optional<SessionState> session;
  std::shared_ptr<const DecodedSnapshot> snapshot;
  for (auto _ : state) {
    state.PauseTiming();
    // from_value() consumes its message, so a round needs a copy of its own, made off the clock
    // like the release of the last results.
    json::Value message = parsed;
    snapshot.reset();
    session.reset();
    state.ResumeTiming();
    session = SessionState::from_value(std::move(message), "", now()).value();
    snapshot = decode_session_states(*session);
  }
}
BENCHMARK(DecodeFullState)->Unit(benchmark::kMillisecond);

/// One delta after the other for a pane in the middle, with a mirror that holds the last snapshot.
void apply_deltas(benchmark::State& state, std::string_view op, bool with_telemetry) {
  auto session = SessionState::from_value(json::parse(full_state(500)).value(), "", now()).value();
  auto snapshot = decode_session_states(session);
  SessionMirror mirror;
  int rev = 0;
  for (auto _ : state) {
    state.PauseTiming();
    // apply_delta() ignores a rev at or below the held one and reports a gap for a jump, so the
    // count must rise by exactly one per round.
    ++rev;
    // The new revision keeps merge() from finding all members equal and skipping the work. The
    // full state used telemetry sequence 1, so the delta with rev 1 carries sequence 2.
    json::Value delta =
        json::parse(fmt::format(R"({{"rev":{},"ops":[{{{},"revision":{}{}}}]}})", rev, op, rev,
                                with_telemetry ? R"(,"telemetry":)" + telemetry(rev + 1) : ""))
            .value();
    state.ResumeTiming();
    mirror.store(snapshot);
    benchmark::DoNotOptimize(apply_delta_to_snapshot(session, delta, snapshot, now()));
  }
}

void ChangeOnePane(benchmark::State& state) {
  apply_deltas(state, R"("op":"pane_changed","pane_id":"pane-250")", false);
}
BENCHMARK(ChangeOnePane)->Unit(benchmark::kMicrosecond);

// The telemetry differs from round to round, so reread_changed() also passes it to the pane's
// feed, on top of the work in ChangeOnePane.
void ReportOnePanesTelemetry(benchmark::State& state) {
  apply_deltas(state, R"("op":"pane_changed","pane_id":"pane-250")", true);
}
BENCHMARK(ReportOnePanesTelemetry)->Unit(benchmark::kMicrosecond);

// No pane object changes here, yet the new snapshot still gathers the pointers of all three lists.
void ChangeOneTab(benchmark::State& state) {
  apply_deltas(state, R"("op":"tab_changed","tab_id":"tab-60")", false);
}
BENCHMARK(ChangeOneTab)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace headless
