/*
 * Checks how panes, spaces and tabs are read from JSON, above all which wrong values fail a record
 * and which are merely dropped. Most cases are a few members put behind the ids a record needs.
 * The record is read, written back and stripped of what a bare one has too, so a case shows only
 * what its members changed, or the error's text. The rest look at the fields directly, where the
 * written form wouldn't tell enough.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "headless/session/pane_info.h"
#include "headless/session/space_info.h"

namespace headless {
namespace {

/// What a record says beyond a record with its ids alone, or why it can't be read.
template <class Info>
std::string read_beyond(const std::string& ids, const std::string& members) {
  auto read = [](const std::string& text) {
    return json::from_value<Info>(json::parse(text).value());
  };
  // The comma goes in only with members behind it, since JSON allows none before the closing
  // brace.
  base::Result<Info> info = read("{" + ids + (members.empty() ? "" : ",") + members + "}");
  if (!info) return info.error().text;
  json::Value bare = json::to_value(*read("{" + ids + "}"));
  json::Value all = json::to_value(*info);
  // Drops what equals the bare record. The lookup counts on each key being there, which holds
  // because both are written from the same table, with empty values written as null. A member that
  // is given but has its default value vanishes too: `"label":null` leaves `{}`.
  std::erase_if(*all.object(),
                [&](const json::Member& member) { return *bare.find(member.key) == member.value; });
  return json::write(all);
}

// These three ids are the required fields of a pane, so an error comes from the members under
// test.
std::string read_pane(const std::string& members) {
  return read_beyond<PaneInfo>(R"("pane_id":"p","workspace_id":"w","tab_id":"t")", members);
}

struct Case {
  const char* members;
  const char* result;
};

TEST(PaneInfo, MembersThatMatterFailThePaneWhenTheyAreWrong) {
  // Here `{}` means that the members were accepted and changed nothing. Null is fine for an
  // optional field such as `label`, but an error for `focused` or `terminal_id`. A status may be a
  // string or an object with one null member, and a word it doesn't know becomes the default.
  // 18446744073709551615 is the largest number `revision` can hold. The tokens come back sorted by
  // key, as they are kept in a std::map.
  const Case cases[] = {
      {"", "{}"},
      {R"("label":null,"agent":null,"unknown":[1,{}])", "{}"},
      {R"("label":"l","revision":18446744073709551615,"attention_rev":3,"dormant":true)",
       R"({"label":"l","revision":18446744073709551615,"attention_rev":3,"dormant":true})"},
      {R"("agent_status":"idle")", R"({"agent_status":"idle"})"},
      {R"("agent_status":{"blocked":null})", R"({"agent_status":"blocked"})"},
      {R"("agent_status":"never heard of")", "{}"},
      {R"("agent_status":null)", "invalid type: null, expected variant identifier"},
      {R"("agent_session":{"source":"s","agent":"a","kind":"k","value":"v","more":1})",
       R"({"agent_session":{"source":"s","agent":"a","kind":"k","value":"v"}})"},
      {R"("agent_session":{"source":"s","agent":"a"})", "missing field `kind`"},
      {R"("state_labels":{"a":"b"},"tokens":{"z":"1","a":"2"})",
       R"({"state_labels":{"a":"b"},"tokens":{"a":"2","z":"1"}})"},
      {R"("tokens":{"a":1})", "invalid type: integer `1`, expected a string"},
      {R"("terminal_id":null)", "invalid type: null, expected a string"},
      {R"("focused":null)", "invalid type: null, expected a boolean"},
      {R"("revision":-1)", "invalid value: integer `-1`, expected u64"},
      {R"("revision":1.5)", "invalid type: floating point `1.5`, expected u64"},
  };
  for (const Case& c : cases) EXPECT_EQ(read_pane(c.members), c.result) << c.members;

  // Takes a whole text instead of members, for panes whose ids are missing or that aren't objects.
  auto read = [](const char* text) {
    base::Result<PaneInfo> pane = PaneInfo::from_value(json::parse(text).value());
    return pane ? pane->pane_id + pane->workspace_id + pane->tab_id : pane.error().text;
  };
  // `tab_id` is missing as well, but the error names the first in the order of the table.
  EXPECT_EQ(read(R"({"workspace_id":"w"})"), "missing field `pane_id`");
  // The values go by position. "x" lands in `terminal_id`, which the result here leaves out.
  EXPECT_EQ(read(R"(["p","x","w","t"])"), "pwt");
  // Three values end just before the required `tab_id`. The 40 is the number of fields in the
  // table and changes when one is added.
  EXPECT_EQ(read(R"(["p","x","w"])"),
            "invalid length 3, expected struct PaneInfo with 40 elements");
  EXPECT_EQ(read("null"), "invalid type: null, expected struct PaneInfo");
}

TEST(PaneInfo, ReportsThatCannotBeReadLeaveThePaneAlone) {
  // These fields are lenient, so `{}` mostly means that a wrong value was dropped and the pane
  // kept. A record goes as a whole: `untyped` being 1 costs the letters their good `own` too. Some
  // values are just over the edge: 9223372036854775808 is one more than `last_exit` can hold, 256
  // one more than `percent`, and the longer array of letters has eight values for seven fields.
  // Letters may be an array, notes may not.
  const Case cases[] = {
      {R"("last_exit":-2,"last_failed":true,"last_command":"make","task":"t")",
       R"({"last_exit":-2,"last_failed":true,"last_command":"make","task":"t"})"},
      {R"("last_exit":9223372036854775808,"last_failed":1,"last_command":null,"task":5)", "{}"},
      {R"("letters_overdue":"yes")", "{}"},
      {R"("notes":{"total":3,"more":{}})",
       R"({"notes":{"total":3,"unread":0,"last_id":null,"unanswered":0,"unanswered_id":null,)"
       R"("unanswered_ms":null}})"},
      {R"("notes":{"total":-1})", "{}"},
      {R"("notes":[3])", "{}"},
      {R"("letters":[1,2,3])",
       R"({"letters":{"own":1,"far":2,"queued":3,"bounced":0,"since":null,"held":null,)"
       R"("untyped":false}})"},
      {R"("letters":{"held":"no_paste_mode","far":7})",
       R"({"letters":{"own":0,"far":7,"queued":0,"bounced":0,"since":null,"held":"no_paste_mode",)"
       R"("untyped":false}})"},
      {R"("letters":{"own":1,"untyped":1})", "{}"},
      {R"("letters":[1,2,3,4,5,null,true,8])", "{}"},
      {R"("reports_to":["boss"])", R"({"reports_to":{"to":"boss","by":""}})"},
      {R"("reports_to":{"by":"me"})", "{}"},
      {R"("progress":{"state":"paused","percent":250})",
       R"({"progress":{"state":"paused","percent":250}})"},
      {R"("progress":{"state":"Paused"})", "{}"},
      {R"("progress":{"state":"normal","percent":256})", "{}"},
      {R"("program_status":{"state":{"error":null},"msg":"m"})",
       R"({"program_status":{"state":"error","kind":null,"msg":"m","app":null,"title":null,)"
       R"("progress":null}})"},
      {R"("program_status":{"msg":"m"})", "{}"},
  };
  for (const Case& c : cases) EXPECT_EQ(read_pane(c.members), c.result) << c.members;
}

TEST(PaneInfo, LettersAreHeldForAnyReasonThatIsGiven) {
  struct Held {
    const char* value;
    std::optional<HeldReason> reason;
  };
  // Only null means that nothing is held. Names must match to the letter, so the one in capitals
  // counts as `Other`, like a number or an object.
  const Held cases[] = {
      {"null", std::nullopt},
      {R"("state_unread")", HeldReason::StateUnread},
      {R"("STATE_UNREAD")", HeldReason::Other},
      {"7", HeldReason::Other},
      {"{}", HeldReason::Other},
  };
  for (const Held& c : cases) {
    // Doubled braces are how fmt writes a single one.
    auto letters = json::from_text<PaneLetters>(fmt::format(R"({{"held":{}}})", c.value));
    EXPECT_EQ(letters.value().held, c.reason) << c.value;
  }
}

TEST(PaneInfo, SeatsThatFitAreKeptByAgent) {
  constexpr const char* seat = "0123456789abcdef";
  // `{0}` puts the same seat into all three entries. The last is under an agent that isn't known,
  // so it must be left out without failing the pane.
  auto text = fmt::format(
      R"({{"pane_id":"p","workspace_id":"w","tab_id":"t","seats":{{)"
      R"("claude":{{"n":3,"seat":"{0}","why":"pin","default":true}},)"
      R"("codex":{{"n":1,"seat":"{0}","why":"auto"}},"other":{{"n":1,"seat":"{0}","why":"pin"}}}}}})",
      seat);
  PaneInfo pane = PaneInfo::from_value(json::parse(text).value()).value();
  // Must stop the test on failure, because the lines below look into the first and the last entry.
  ASSERT_EQ(pane.seats.size(), 2);
  EXPECT_TRUE(pane.seats.begin()->second.is_auto);  // codex comes first
  // The last entry is claude, though it stands first in the text: the order is that of the agents,
  // not of the JSON.
  EXPECT_EQ(pane.seats.rbegin()->second.pin.n, 3);
  EXPECT_TRUE(pane.seats.rbegin()->second.is_default);
}

TEST(SpaceInfo, ReadsWithWhatIsMissingFilledIn) {
  auto read_space = [](const char* members) {
    return read_beyond<WorkspaceInfo>(R"("workspace_id":"w")", members);
  };
  // 4294967295 is the largest `number` that fits, and one more fails the space. A null `worktree`
  // and an empty array for `subs` equal the defaults and so don't show. A worktree needs all its
  // members, by name or by position.
  const Case cases[] = {
      {R"("number":4294967295,"cwd":"/","worktree":null,"subs":[])",
       R"({"number":4294967295,"cwd":"/"})"},
      {R"("number":4294967296)", "invalid value: integer `4294967296`, expected u32"},
      {R"("label":null)", "invalid type: null, expected a string"},
      {R"("worktree":{"repo_key":"k","repo_name":"n","repo_root":"r","checkout_path":"c"})",
       "missing field `is_linked_worktree`"},
      {R"("worktree":["k","n","r","c",true])",
       R"({"worktree":{"repo_key":"k","repo_name":"n","repo_root":"r","checkout_path":"c",)"
       R"("is_linked_worktree":true}})"},
  };
  for (const Case& c : cases) EXPECT_EQ(read_space(c.members), c.result) << c.members;

  auto space = json::from_text<WorkspaceInfo>(
      R"({"workspace_id":"w","subs":{"claude":{"mode":"none"},"codex":{"mode":"pin","n":0}}})");
  // The entry for codex can't be read and is left out, while that for claude stays: one bad choice
  // doesn't cost the others.
  EXPECT_EQ(
      space.value().subs,
      (SeatsByAgent<mux_proto::SeatChoice>{{mux_proto::SeatAgent::Claude, mux_proto::SeatNone{}}}));
}

TEST(TabInfo, ALoopGoesInUnlessItSaysOtherwise) {
  // Members start with a comma of their own, as they are put right behind the ids.
  auto loop = [](const char* members) {
    auto tab =
        json::from_text<TabInfo>(fmt::format(R"({{"tab_id":"t","workspace_id":"w"{}}})", members));
    return tab.value().loop;
  };
  EXPECT_EQ(loop(""), DirectionTag::In);
  EXPECT_EQ(loop(R"(,"loop":"out")"), DirectionTag::Out);
  // A word that isn't known still gives a tab, with `Unknown` and not the default `In`.
  EXPECT_EQ(loop(R"(,"loop":"around")"), DirectionTag::Unknown);
}

}  // namespace
}  // namespace headless
