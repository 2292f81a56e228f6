/*
 * Checks which panes count as calling for the user, how acknowledgements and receipts mark a call
 * as seen, and how receipts are saved and later dropped. Most tests walk a table of cases. For
 * AttentionState a pane written as JSON goes through panes() into a snapshot, update() takes that
 * in, and the entry for pane p is compared. The save test works on real files in a temporary
 * folder, where its steps build on each other: each one finds the file and the lock that the steps
 * before it left.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "base/json/parse.h"
#include "base/sha256.h"
#include "corvel/backend/attention/attention_state.h"
#include "corvel/backend/attention/receipts.h"
#include "corvel/profile/profile_file.h"
#include "headless/session/snapshot.h"
#include "platform/os/file_lock.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

json::Value parse(std::string_view text) {
  return json::parse(text).value();
}

/// A snapshot of panes given as JSON.
headless::DecodedSnapshot panes(std::initializer_list<std::string_view> texts) {
  headless::DecodedSnapshot snapshot;
  for (std::string_view text : texts) {
    json::Value value = parse(text);
    value.set("workspace_id", "w");
    value.set("tab_id", "t");
    // A case that leaves out the agent's status gets idle, so that there only the program's words
    // or the dormant flag can decide.
    if (!value.find("agent_status")) value.set("agent_status", "idle");
    auto pane = headless::PaneInfo::from_value(value);
    // The part after << is evaluated only on failure, so error() isn't read from a pane that was
    // decoded.
    EXPECT_TRUE(pane.has_value()) << pane.error().text;
    snapshot.panes.push_back(std::make_shared<headless::PaneInfo>(*pane));
  }
  return snapshot;
}

constexpr std::string_view blocked =
    R"({"pane_id":"p","program_status":{"state":"blocked","msg":"Delete?"}})";
constexpr std::string_view failed =
    R"({"pane_id":"p","program_status":{"state":"error","msg":"Delete?"}})";
// Unlike the two above, this and the next set the agent's status and leave the program silent.
constexpr std::string_view done = R"({"pane_id":"p","agent_status":"done"})";
constexpr std::string_view working = R"({"pane_id":"p","agent_status":"working"})";

TEST(AttentionState, TellsWhoNeedsTheUserAndWhy) {
  struct Case {
    const char* name;
    std::string_view pane;
    // Empty where find() must return null.
    std::optional<AttentionCode> code;
  };
  // The last two rows set signals against each other: an error of the program wins over a blocked
  // agent, and dormant wins over done.
  const Case cases[] = {
      {"a program that failed", failed, AttentionCode::Error},
      {"a program that asks", blocked, AttentionCode::Blocked},
      {"an agent that finished", done, AttentionCode::Done},
      {"an agent at work", working, {}},
      {"a failure counts more than the agent's own state",
       R"({"pane_id":"p","agent_status":"blocked","program_status":{"state":"error"}})",
       AttentionCode::Error},
      {"a hidden pane", R"({"pane_id":"p","dormant":true,"agent_status":"done"})", {}},
  };
  for (const Case& c : cases) {
    AttentionState state;
    state.update("uuid", 5, panes({c.pane}));
    const AttentionEntry* entry = state.find("p");
    // Comparing optionals lets a missing entry fail the check instead of being dereferenced.
    EXPECT_EQ(entry ? std::optional(entry->code) : std::nullopt, c.code) << c.name;
  }
}

TEST(AttentionState, WhatWasSeenStaysSeenUntilThePaneCallsForSomethingElse) {
  AttentionState state;
  state.update("uuid", 5, panes({done}));
  uint64_t stamp = state.find("p")->open_generation;
  // A generation that this pane was never opened with is refused, and the call stays open.
  EXPECT_FALSE(state.acknowledge("p", stamp + 1));
  EXPECT_TRUE(state.find("p")->needs_you());
  EXPECT_TRUE(state.acknowledge("p", stamp));
  // The first acknowledgement has closed the call, so the same stamp finds nothing left to mark.
  EXPECT_FALSE(state.acknowledge("p", stamp));

  // A new revision with the same pane isn't a new call. The entry is still found, but a finished
  // pane that was seen needs nobody.
  state.update("uuid", 6, panes({done}));
  EXPECT_FALSE(state.find("p")->needs_you());
  // Going from done to blocked opens the entry again under a new generation, which is why the old
  // stamp fails below.
  state.update("uuid", 7, panes({blocked}));
  EXPECT_TRUE(state.find("p")->open);
  EXPECT_FALSE(state.acknowledge("p", stamp)) << "the stamp of the call before";

  ASSERT_TRUE(state.acknowledge("p", state.find("p")->open_generation));
  EXPECT_TRUE(state.find("p")->needs_you()) << "it still waits for an answer";
  // Work in between removes the entry, and with it the memory of having been seen. The same
  // question at revision 9 therefore counts as new.
  state.update("uuid", 8, panes({working}));
  EXPECT_EQ(state.find("p"), nullptr);
  state.update("uuid", 9, panes({blocked}));
  EXPECT_TRUE(state.find("p")->open) << "it asks again";

  ASSERT_TRUE(state.acknowledge("p", state.find("p")->open_generation));
  // Revision and pane are the same as before. Only the session's name differs, and that alone
  // forgets what was seen.
  state.update("another brain", 9, panes({blocked}));
  EXPECT_TRUE(state.find("p")->open);
}

TEST(AttentionState, AReceiptAnswersOnlyTheCallThatItWasGivenFor) {
  AttentionState state;
  state.update("uuid", 9, panes({blocked}));
  AttentionIdentity uncounted = state.find("p")->identity;
  AttentionIdentity counted = uncounted;
  // Equals the attention_rev of counted_pane below, so this identity fits that pane and no
  // uncounted one.
  counted.stamp = 4;
  AttentionIdentity other = uncounted;
  // Keeps the signature and drops the program's digest, so only what the program said differs.
  other.program.reset();
  struct Case {
    const char* name;
    std::string_view pane;
    AttentionReceipt receipt;
    bool caught_up;
    bool open;
  };
  const std::string counted_pane =
      R"({"pane_id":"p","attention_rev":4,"program_status":{"state":"blocked","msg":"Delete?"}})";
  // The state is at revision 9 in every row. An uncounted receipt from 7 holds only when caught
  // up, one from 9 holds even without that, and one from 10 is refused although caught up.
  const Case cases[] = {
      {"the brain counts calls: the count tells", counted_pane, {7, counted}, false, false},
      {"another call of the same pane", counted_pane, {7, uncounted}, true, true},
      {"uncounted, and something may have happened since", blocked, {7, uncounted}, false, true},
      {"uncounted, and nothing has", blocked, {7, uncounted}, true, false},
      {"uncounted, of this very revision", blocked, {9, uncounted}, false, false},
      {"the program asked something else", blocked, {9, other}, true, true},
      {"a receipt of later days", blocked, {10, uncounted}, true, true},
  };
  for (const Case& c : cases) {
    AttentionState now;
    now.update("uuid", 9, panes({c.pane}));
    now.apply_receipts({{receipt_key("p"), c.receipt}}, c.caught_up);
    EXPECT_EQ(now.find("p")->open, c.open) << c.name;
  }
}

// The file is shared with other versions of the client, so its digests must not change.
TEST(Receipts, DigestsAreOfCompactJson) {
  // The pane's id is hashed as a JSON string, with its quotes and escapes, not as raw bytes.
  EXPECT_EQ(receipt_key("a\"b\\"), base::sha256_hex(R"("a\"b\\")"));
  // For done the kind and the message are left out of the digest, while for blocked the missing
  // words keep their places as null.
  EXPECT_EQ(program_digest({"done", "kind", "msg", {}}), base::sha256_hex(R"("done")"));
  EXPECT_EQ(program_digest({"blocked", {}, "why", {}}),
            base::sha256_hex(R"(["blocked",null,"why",null])"));
  EXPECT_EQ(program_digest({"working", {}, {}, {}}), std::nullopt);
  AttentionState state;
  // The agent session enters the signature as a nested array of its four values, in the order
  // source, agent, kind, value and without their names.
  state.update("uuid", 9,
               panes({R"({"pane_id":"p","terminal_id":"t","agent":"claude","agent_status":"done",
                          "agent_session":{"source":"a","agent":"b","kind":"c","value":"d"}})"}));
  EXPECT_EQ(state.find("p")->identity.signature,
            base::sha256_hex(R"(["t",2,"claude",["a","b","c","d"]])"));
  EXPECT_EQ(
      receipts_path("/config", "local", "main", "uuid", "boot"),
      "/config/needs-you-v1-" + base::sha256_hex(R"(["local","main","uuid","boot"])") + ".json");
  // Without a boot id, separate runs of a brain would share one file, so there is no path at all.
  EXPECT_EQ(receipts_path("/config", "local", "main", "uuid", ""), std::nullopt);
}

// Makes a receipt without a stamp, the kind that depends on knowing every change since.
AttentionReceipt receipt(uint64_t at, std::string signature) {
  return {at, {.signature = std::move(signature)}};
}

TEST(Receipts, ASaveKeepsWhatOthersKnowBetter) {
  testing::TempFolder folder;
  std::string path = folder / "needs-you-v1-0.json";
  // The save below is made at revision 10, so receipts from 3 are older than it and those from 12
  // are newer.
  ReceiptMap stored = {{receipt_key("newer"), receipt(12, "n")},
                       {receipt_key("open, same call"), receipt(3, "s")},
                       {receipt_key("open, another call"), receipt(3, "old")},
                       {receipt_key("gone"), receipt(3, "g")},
                       {receipt_key("gone, but newer"), receipt(12, "g")}};
  testing::write_file(path, json::to_text(stored));
  ASSERT_TRUE(save_receipts(path,
                            {{"newer", {.signature = "x"}, true},
                             {"open, same call", {.signature = "s"}, false},
                             {"open, another call", {.signature = "new"}, false},
                             {"seen", {.signature = "y"}, true}},
                            10));
  // The receipt from 12 wins over the new look at the same pane. The one for another call is gone
  // because its signature differs, and "gone" because 3 is not above 10.
  ReceiptMap expected = {{receipt_key("newer"), receipt(12, "n")},
                         {receipt_key("open, same call"), receipt(3, "s")},
                         {receipt_key("gone, but newer"), receipt(12, "g")},
                         {receipt_key("seen"), receipt(10, "y")}};
  EXPECT_EQ(load_receipts(path).value(), expected);

  testing::write_file(path, "{damaged");
  EXPECT_FALSE(load_receipts(path));
  // A damaged file counts as empty for a save, which then leaves just the one new receipt.
  ASSERT_TRUE(save_receipts(path, {{"seen", {.signature = "y"}, true}}, 10));
  EXPECT_EQ(load_receipts(path).value().size(), 1u);

  // Somebody's link is no file of ours, and neither is what it holds.
  std::filesystem::create_hard_link(path, folder / "elsewhere");
  EXPECT_FALSE(save_receipts(path, {}, 10));
  // Replacing the file would have left this path with a single link, so 2 shows that it was not
  // touched.
  EXPECT_EQ(std::filesystem::hard_link_count(path), 2u);

  // The saves above have already made this lock file, so it can be opened without creating it.
  // While the test holds the lock, a save must give up.
  platform::File lock = open_profile_file(folder / "needs-you-v1-0.lock", IfMissing::Fail).value();
  ASSERT_TRUE(platform::lock_within(lock, {}, {}));
  EXPECT_EQ(save_receipts(path, {}, 10).error().kind, base::ErrorKind::WouldBlock);
}

TEST(ReceiptCatchUp, DropsWhatAChangeMadeWorthless) {
  // The same words as in the receipt's program digest below: blocked and "Delete?", with neither
  // kind nor app.
  const std::string same = R"({"state":"blocked","msg":"Delete?"})";
  struct Case {
    const char* name;
    std::string op;
    bool stays;
  };
  const Case cases[] = {
      {"another pane", R"({"op":"pane_changed","pane_id":"q","agent":"x"})", true},
      {"something else about the pane", R"({"op":"pane_changed","pane_id":"p","cwd":"/"})", true},
      {"the program repeats itself",
       R"({"op":"pane_changed","pane_id":"p","agent_status":"idle","program_status":)" + same + "}",
       true},
      {"the program says something else",
       R"({"op":"pane_changed","pane_id":"p","program_status":{"state":"blocked"}})", false},
      {"the agent goes on", R"({"op":"pane_changed","pane_id":"p","agent_status":"working"})",
       false},
      {"another agent", R"({"op":"pane_changed","pane_id":"p","agent":"x"})", false},
      {"the pane was closed", R"({"op":"pane_removed","pane_id":"p"})", false},
      {"the pane is new", R"({"op":"pane_added","pane":{"pane_id":"p"}})", false},
  };
  for (const Case& c : cases) {
    ReceiptMap receipts = {
        {receipt_key("p"),
         {7, {.signature = "s", .program = program_digest({"blocked", {}, "Delete?", {}})}}}};
    // Keeps a reference to the map, so the receipts it drops are missing from `receipts` itself.
    ReceiptCatchUp catch_up(receipts);
    EXPECT_EQ(catch_up.cursor(), 7u);
    catch_up.apply(parse(R"({"rev":8,"ops":[)" + c.op + "]}"));
    // The cursor moves on whether or not the receipt was dropped, since the change itself was
    // understood.
    EXPECT_EQ(catch_up.cursor(), 8u) << c.name;
    EXPECT_EQ(receipts.size(), c.stays ? 1u : 0u) << c.name;
  }
}

TEST(ReceiptCatchUp, EndsWhereAChangeIsUnknown) {
  // In turn: revision 8 is skipped, the revision is missing, the list of changes is missing, and a
  // removal doesn't say which pane it means.
  for (const char* delta : {R"({"rev":9,"ops":[]})", R"({"ops":[]})", R"({"rev":8})",
                            R"({"rev":8,"ops":[{"op":"pane_removed"}]})"}) {
    ReceiptMap receipts = {{receipt_key("p"), receipt(7, "s")}};
    ReceiptCatchUp catch_up(receipts);
    catch_up.apply(parse(delta));
    EXPECT_EQ(catch_up.cursor(), std::nullopt) << delta;
  }
  // The stamped receipt is the oldest, at 1, yet the cursor starts at 7 because only unstamped
  // ones count. Giving up drops p, then q, and leaves the stamped one.
  ReceiptMap receipts = {{receipt_key("p"), receipt(7, "s")},
                         {receipt_key("q"), receipt(8, "s")},
                         {receipt_key("counted"), {1, {.stamp = 1, .signature = "s"}}}};
  ReceiptCatchUp catch_up(receipts);
  catch_up.give_up_oldest();
  EXPECT_EQ(catch_up.cursor(), 8u);
  EXPECT_EQ(receipts.size(), 2u);
  catch_up.give_up_oldest();
  EXPECT_EQ(catch_up.cursor(), std::nullopt);
  EXPECT_EQ(receipts.size(), 1u);
}

}  // namespace
}  // namespace corvel
