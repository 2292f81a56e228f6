/*
 * Drives a session state through full states and deltas written as JSON text, and checks the
 * decoded snapshots. Many cases start from full_state() at revision 7, so that a delta with rev 8
 * is the next one. ids() condenses a snapshot to the ids of what could be read, and reported()
 * does the like for the telemetry of the first pane. Time is passed in as `start` plus an offset,
 * so no test has to wait.
 */
#include "headless/session/session_state.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>

#include "base/json/parse.h"
#include "base/json/write.h"
#include "testing/moment.h"

namespace headless {
namespace {

using namespace std::chrono_literals;

using ::testing::start;

json::Value value(std::string_view text) {
  return json::parse(text).value();
}

/// Two spaces; the first has a tab with two panes.
json::Value full_state(uint64_t rev = 7) {
  json::Value state = value(R"({"instance_uuid":"brain","snapshot":{"version":"2.1",
    "workspaces":[{"workspace_id":"w1"},{"workspace_id":"w2"}],
    "tabs":[{"tab_id":"t1","workspace_id":"w1"}],
    "panes":[{"pane_id":"p1","tab_id":"t1","workspace_id":"w1","from":"the future"},
             {"pane_id":"p2","tab_id":"t1","workspace_id":"w1"}]}})");
  state.set("rev", rev);
  return state;
}

SessionState read(const json::Value& message) {
  return SessionState::from_value(message, "unknown", start).value();
}

/// "w1,w2 t1 p1,p2"
std::string ids(const DecodedSnapshot& snapshot) {
  // `id` is a pointer to a data member. An empty list still leaves its separator: panes alone give
  // "  p1,p3", and a lone space gives "w2  ".
  auto list = [](const auto& infos, auto id) {
    std::string text;
    for (const auto& info : infos) text += (text.empty() ? "" : ",") + (*info).*id;
    return text;
  };
  return list(snapshot.spaces, &WorkspaceInfo::workspace_id) + " " +
         list(snapshot.tabs, &TabInfo::tab_id) + " " + list(snapshot.panes, &PaneInfo::pane_id);
}

std::string error_text(const json::Value& message) {
  auto state = SessionState::from_value(message, "", start);
  return state ? "" : state.error().text;
}

TEST(SessionState, ReadsWhatAFullStateHolds) {
  EXPECT_EQ(error_text(value("[]")), "the session state is not an object");
  EXPECT_EQ(error_text(value(R"({"snapshot":null})")), "the session state carries no snapshot");

  // An object in place of the pane list counts as no panes, and the negative rev as 0.
  SessionState empty = read(value(R"({"rev":-1,"snapshot":{"panes":{}}})"));
  EXPECT_EQ(empty.instance(), "");
  EXPECT_EQ(empty.revision(), 0);
  EXPECT_EQ(decode_session_states(empty)->label, "ondrel-mux unknown");

  SessionState state = read(full_state());
  EXPECT_EQ(state.instance(), "brain");
  EXPECT_EQ(state.revision(), 7);
  EXPECT_EQ(decode_session_states(state)->label, "ondrel-mux 2.1");
  EXPECT_EQ(ids(*decode_session_states(state)), "w1,w2 t1 p1,p2");
}

TEST(SessionState, LeavesOutWhatCannotBeReadUntilItCan) {
  // The 5 is dropped at once, whereas p2, which lacks a workspace_id, is held without a record.
  SessionState state = read(value(R"({"rev":1,"snapshot":{"panes":[5,
    {"pane_id":"p1","tab_id":"t","workspace_id":"w"},
    {"pane_id":"p2","tab_id":"t"},
    {"pane_id":"p3","tab_id":"t","workspace_id":"w"}]}})"));
  EXPECT_EQ(ids(*decode_session_states(state)), "  p1,p3");
  // The merge adds the missing member to the raw object, so p2 reads now and shows up at its old
  // position between p1 and p3.
  auto changed = state.apply_delta(
      value(R"({"rev":2,"ops":[{"op":"pane_moved","pane_id":"p2","workspace_id":"w"}]})"), start);
  EXPECT_TRUE(changed.value());
  EXPECT_EQ(ids(*decode_session_states(state)), "  p1,p2,p3");
}

TEST(SessionState, AnOlderFullStateIsRefused) {
  SessionState state = read(full_state(7));
  base::Result<> older = state.replace_full(full_state(6), "", start);
  EXPECT_EQ(older.error().text, "a full state predates the held revision");
  EXPECT_FALSE(state.replace_full(value("{}"), "", start));
  EXPECT_EQ(ids(*decode_session_states(state)), "w1,w2 t1 p1,p2");
  // An equal revision passes, since only a smaller one is refused. The lists missing from its
  // snapshot become empty.
  EXPECT_TRUE(
      state.replace_full(value(R"({"instance_uuid":"brain","rev":7,"snapshot":{}})"), "", start));
  EXPECT_EQ(ids(*decode_session_states(state)), "  ");
}

TEST(SessionDelta, ChangesTheHeldObjects) {
  struct Case {
    const char* ops;
    bool changed;
    const char* ids;
  };
  // Several rows turn on whether the object still reads. Adding p1 with nothing but its id
  // replaces the whole object, and "tab_id":[] spoils a member; both report a change, yet p1
  // leaves the snapshot. Adding t1 with its members swapped is no change. A row may hold several
  // operations, as the last two do; one that changes something is enough for true.
  const Case cases[] = {
      {R"({"op":"workspace_added","workspace":{"workspace_id":"w3"}})", true, "w1,w2,w3 t1 p1,p2"},
      {R"({"op":"tab_added","tab":{"tab_id":"t2","workspace_id":"w2"}})", true,
       "w1,w2 t1,t2 p1,p2"},
      {R"({"op":"tab_added","tab":{"workspace_id":"w1","tab_id":"t1"}})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"pane_added","pane":{"pane_id":"p1"}})", true, "w1,w2 t1 p2"},
      {R"({"op":"pane_added","pane":["p3"]})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"pane_added"})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"pane_removed","pane_id":"p1"})", true, "w1,w2 t1 p2"},
      {R"({"op":"pane_removed","pane_id":"p9"})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"tab_removed","tab_id":"t1"})", true, "w1,w2  "},
      {R"({"op":"workspace_removed","workspace_id":"w1"})", true, "w2  "},
      {R"({"op":"workspace_removed"})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"workspaces_reordered","order":["w9",4,"w2"]})", true, "w2,w1 t1 p1,p2"},
      {R"({"op":"workspaces_reordered","order":["w1"]})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"workspaces_reordered","order":99999999999})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"pane_renamed","pane_id":"p9","label":"l"})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"pane_changed","pane_id":"p1","tab_id":"t1"})", false, "w1,w2 t1 p1,p2"},
      {R"({"op":"pane_changed","pane_id":"p1","tab_id":[]})", true, "w1,w2 t1 p2"},
      {R"({"op":"pane_exited","pane_id":"p1"},{"op":"format_disk"},{"op":5},7,null)", false,
       "w1,w2 t1 p1,p2"},
      {R"({"op":"pane_removed","pane_id":"p1"},{"op":"pane_removed","pane_id":"p1"})", true,
       "w1,w2 t1 p2"},
  };
  for (const Case& c : cases) {
    SessionState state = read(full_state());
    auto changed = state.apply_delta(value(fmt::format(R"({{"rev":8,"ops":[{}]}})", c.ops)), start);
    EXPECT_EQ(changed.value(), c.changed) << c.ops;
    EXPECT_EQ(ids(*decode_session_states(state)), c.ids) << c.ops;
    // The revision moves on even where nothing changed.
    EXPECT_EQ(state.revision(), 8);
  }
}

TEST(SessionDelta, OnlyTheNextRevisionApplies) {
  struct Case {
    const char* delta;
    std::expected<bool, DeltaError> result;
  };
  // From the held 7, rev 8 is next, 7 and 0 are old, and 9 is a gap. The largest 64-bit number
  // checks that the distance is computed without wrapping.
  const Case cases[] = {
      {R"({"rev":8,"ops":5})", false},
      {R"({"rev":7,"ops":[{"op":"pane_removed","pane_id":"p1"}]})", false},
      {R"({"rev":0,"ops":[{"op":"pane_removed","pane_id":"p1"}]})", false},
      {R"({"rev":9,"ops":[{"op":"pane_removed","pane_id":"p1"}]})",
       std::unexpected(RevisionGap{7, 9})},
      {R"({"rev":18446744073709551615,"ops":[{"op":"pane_removed","pane_id":"p1"}]})",
       std::unexpected(RevisionGap{7, 18446744073709551615u})},
      {R"({"rev":"8"})", std::unexpected("a delta without a rev")},
      {R"({"ops":[]})", std::unexpected("a delta without a rev")},
      {R"([8])", std::unexpected("a delta is an object")},
  };
  for (const Case& c : cases) {
    SessionState state = read(full_state());
    EXPECT_EQ(state.apply_delta(value(c.delta), start), c.result) << c.delta;
    EXPECT_EQ(ids(*decode_session_states(state)), "w1,w2 t1 p1,p2") << c.delta;
  }
}

TEST(SessionDelta, ANewSnapshotSharesWhatStayedTheSame) {
  SessionState state = read(full_state());
  std::shared_ptr<const DecodedSnapshot> snapshot = decode_session_states(state);
  SessionMirror mirror;
  EXPECT_EQ(mirror.snapshot(), nullptr);
  mirror.store(snapshot);

  auto changed = apply_delta_to_snapshot(
      state, value(R"({"rev":8,"ops":[{"op":"pane_renamed","pane_id":"p2","label":"new"}]})"),
      snapshot, start);
  EXPECT_TRUE(changed.value());
  EXPECT_EQ(snapshot->panes[1]->label, "new");
  // Compares pointers: p1 wasn't touched, so both snapshots share its record.
  EXPECT_EQ(snapshot->panes[0], mirror.snapshot()->panes[0]);
  EXPECT_EQ(mirror.snapshot()->panes[1]->label, std::nullopt);

  std::shared_ptr<const DecodedSnapshot> before = snapshot;
  // Without ops the revision goes to 9 but nothing changes, so the pointer isn't replaced.
  EXPECT_FALSE(apply_delta_to_snapshot(state, value(R"({"rev":9})"), snapshot, start).value());
  EXPECT_EQ(snapshot, before);
}

// ---- Telemetry ----

constexpr char first_run = 'a';
// The letter fills the epoch of a stamp, so the two runs differ in their epochs.
constexpr char second_run = 'b';

/// One reading that lives for a minute.
std::string telemetry(char run, int sequence, int value, int age_ms = 100) {
  // `age_ms` is how old the reading is on arrival: with a ttl of 60000 ms, the default of 100
  // leaves it 59900 ms.
  return fmt::format(
      R"({{"version":1,"identity":{{"pane":"{0}","session":"{0}","backend":"{0}","host":"{0}"}},)"
      R"("readings":[{{"metric":"input_tokens","value":{3},"source":"claude_transcript",)"
      R"("stamp":{{"epoch":"{1}","sequence":{2},"received_unix_ms":1,"age_ms":{4},"ttl_ms":60000}}}}]}})",
      std::string(16, '0'), std::string(16, run), sequence, value, age_ms);
}

// `members` is spliced in as text, so it brings its own quotes and has no braces around it.
json::Value pane_op(uint64_t rev, const std::string& members) {
  return value(fmt::format(R"({{"rev":{},"ops":[{{"op":"pane_changed","pane_id":"p1",{}}}]}})", rev,
                           members));
}

/// The value and the age that the first pane reports: "5 after 100 ms".
std::string reported(const SessionState& state, base::Instant now) {
  // Needs p1 to be readable, as panes[0] would otherwise be p2. The age is worked out for the
  // given moment, not for that of the last delta.
  auto tracker = decode_session_states(state)->panes[0]->telemetry;
  auto current = tracker ? tracker->fresh_at(now) : std::nullopt;
  if (!current) return "";
  const mux_proto::Reading& reading = current->readings.at(0);
  return fmt::format("{} after {} ms", reading.value, reading.stamp.age_ms);
}

TEST(SessionTelemetry, AgesAndOutlivesChangesOfItsPane) {
  SessionState state = read(full_state());
  EXPECT_EQ(reported(state, start), "");
  state.apply_delta(pane_op(8, R"("telemetry":)" + telemetry(first_run, 1, 5)), start).value();
  EXPECT_EQ(reported(state, start), "5 after 100 ms");
  state.apply_delta(pane_op(9, R"("title":"t")"), start + 2s).value();
  // The title's delta at 2 s doesn't restart the age: 100 + 3000 = 3100 ms.
  EXPECT_EQ(reported(state, start + 3s), "5 after 3100 ms");
  EXPECT_EQ(reported(state, start + 60s), "");
  // What has expired doesn't come back because the pane got a new title.
  state.apply_delta(pane_op(10, R"("title":"u")"), start + 61s).value();
  EXPECT_EQ(reported(state, start + 61s), "");
  state.apply_delta(pane_op(11, R"("telemetry":)" + telemetry(first_run, 2, 6)), start + 62s)
      .value();
  EXPECT_EQ(reported(state, start + 62s), "6 after 100 ms");
  // A string is no report, so the held reading goes at once rather than when its time is up.
  state.apply_delta(pane_op(12, R"("telemetry":"gone")"), start + 63s).value();
  EXPECT_EQ(reported(state, start + 63s), "");
}

TEST(SessionTelemetry, TheBrainKnowsBetterHowOldAReadingIs) {
  SessionState state = read(full_state());
  state.apply_delta(pane_op(8, R"("telemetry":)" + telemetry(first_run, 1, 5)), start).value();
  // Epoch, sequence and value repeat; just the age differs. Counting on from the first report
  // would give 1100 ms, but the newly sent 30000 wins.
  state.apply_delta(pane_op(9, R"("telemetry":)" + telemetry(first_run, 1, 5, 30'000)), start + 1s)
      .value();
  EXPECT_EQ(reported(state, start + 1s), "5 after 30000 ms");
  // An age of 70000 ms is already beyond the ttl when it arrives.
  state.apply_delta(pane_op(10, R"("telemetry":)" + telemetry(first_run, 1, 5, 70'000)), start + 2s)
      .value();
  EXPECT_EQ(reported(state, start + 2s), "");
}

TEST(SessionTelemetry, AReporterThatRestartsIsHeardAgain) {
  SessionState state = read(full_state());
  state.apply_delta(pane_op(8, R"("telemetry":)" + telemetry(first_run, 9, 5)), start).value();
  // Sequence 1 is below the held 9 but comes from another epoch. The report has to wait while the
  // old reading lives, which is now 100 + 30000 = 30100 ms old.
  state.apply_delta(pane_op(9, R"("telemetry":)" + telemetry(second_run, 1, 6)), start + 30s)
      .value();
  EXPECT_EQ(reported(state, start + 30s), "5 after 30100 ms");
  // The old reading has had its time. The new one needs no further report, only some delta.
  state.apply_delta(value(R"({"rev":10})"), start + 60s).value();
  // At 60 s the old reading is 60100 ms old and gives way. The new one has aged since it arrived
  // at 30 s: 100 + 30000 ms.
  EXPECT_EQ(reported(state, start + 60s), "6 after 30100 ms");
}

TEST(SessionTelemetry, IsOldAfterAGapUntilTheFullStateArrives) {
  json::Value full = full_state(7);
  full.find("snapshot")
      ->find("panes")
      ->array()
      ->front()
      .set("telemetry", value(telemetry(first_run, 1, 5)));
  SessionState state = read(full);
  EXPECT_EQ(reported(state, start), "5 after 100 ms");
  // A jump from 7 to 20 is a gap: the telemetry expires while the pane itself stays held.
  EXPECT_FALSE(state.apply_delta(value(R"({"rev":20})"), start + 1s));
  EXPECT_EQ(reported(state, start + 1s), "");
  full.set("rev", 20);
  ASSERT_TRUE(state.replace_full(full, "", start + 2s));
  // The same report, epoch and sequence included, counts again after the gap, and its age runs
  // from the new arrival.
  EXPECT_EQ(reported(state, start + 2s), "5 after 100 ms");
}

}  // namespace
}  // namespace headless
