/*
 * Checks the pause registry first in memory and then through its file. The memory tests share one
 * small session of four panes and look at both the returned change flags and what is left. The
 * file tests work in a temporary folder each, and compare the exact text, what is loaded back, and
 * whether a file exists at all. Several of them save from a registry that is older than the file,
 * since a save should carry over only the difference between its two arguments.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/profile/profile_file.h"
#include "corvel/settings/paused_file.h"
#include "corvel/settings/paused_tabs.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using testing::ElementsAre;
using testing::read_file;
using testing::write_file;

// Space s1 has the tabs t1 (two panes) and t2, s2 has a pane without a tab.
constexpr PanePlace panes[] = {{"u", "s1", "t1", "p1"},
                               {"u", "s1", "t1", "p2"},
                               {"u", "s1", "t2", "p3"},
                               {"u", "s2", "", "p4"}};

TEST(PausedTabs, ATabIsPausedAloneOrWithItsSpace) {
  PausedRegistry paused;
  EXPECT_FALSE(paused.find_pane_tab("local", panes[0]));
  // The last pane has no tab, so its pane id p4 serves as the tab id.
  EXPECT_TRUE(paused.pause_tab("local", "u", "p4"));
  EXPECT_FALSE(paused.pause_tab("local", "u", "p4"));
  EXPECT_FALSE(paused.pause_tab("local", "u", " "));
  // The empty id is dropped, which leaves s1 alone. The next call therefore brings the same set
  // and reports no change.
  EXPECT_TRUE(paused.replace_for("far_ssh:r", "u", {}, {"s1", ""}));
  EXPECT_FALSE(paused.replace_for("far_ssh:r", "u", {}, {"s1"}));

  EXPECT_TRUE(paused.find_pane_tab("local", panes[3]));
  // Same brain and pane, but another source: a pause doesn't carry over.
  EXPECT_FALSE(paused.find_pane_tab("far_ssh:r", panes[3]));
  EXPECT_TRUE(paused.find_pane_tab("far_ssh:r", panes[2]));
  EXPECT_FALSE(paused.find_tab("far_ssh:r", "u", "", ""));
  // Space s1 has three panes in two tabs, and tabs are counted here. `count_for` below counts
  // stored keys instead, and there is just the one for s1.
  EXPECT_EQ(paused.count_paused_tabs("far_ssh:r", panes), 2u);
  EXPECT_EQ(paused.count_paused_tabs("local", panes), 1u);
  EXPECT_EQ(paused.count_for("far_ssh:r", "u"), 1u);
  EXPECT_TRUE(paused.clear());
  EXPECT_FALSE(paused.clear());
}

TEST(PausedTabs, ResumingATabLeavesTheRestOfItsSpacePaused) {
  PausedRegistry paused;
  // t1 is paused twice, by itself and with s1. Resuming it removes both keys and gives t2 its own,
  // while s2 isn't touched.
  paused.replace_for("local", "u", {"t1"}, {"s1", "s2"});
  EXPECT_TRUE(paused.resume_tab("local", "u", "s1", "t1", panes));
  // Neither key is left after the first call, so there is nothing to change.
  EXPECT_FALSE(paused.resume_tab("local", "u", "s1", "t1", panes));
  EXPECT_THAT(paused.tab_ids_for("local", "u"), ElementsAre("t2"));
  EXPECT_THAT(paused.space_ids_for("local", "u"), ElementsAre("s2"));
}

TEST(PausedTabs, WhatABrainNoLongerHasIsForgotten) {
  PausedRegistry paused;
  paused.replace_for("local", "old", {"t1"}, {"s1"});
  // The id `gone` is in none of the panes, so both its tab and its space should disappear.
  paused.replace_for("local", "u", {"t1", "gone"}, {"s1", "gone"});
  paused.replace_for("far_ssh:r", "old", {"t1"}, {});
  PausedRegistry before = paused;
  EXPECT_FALSE(paused.reconcile("local", "u", {})) << "nothing is known yet";
  EXPECT_FALSE(paused.reconcile("local", "", panes));
  EXPECT_EQ(paused, before);
  EXPECT_TRUE(paused.reconcile("local", "u", panes));
  EXPECT_FALSE(paused.reconcile("local", "u", panes));
  // t1 and s1 are among the panes, but those belong to `u`; the same ids under `old` don't
  // survive.
  EXPECT_EQ(paused.count_for("local", "old"), 0u);
  EXPECT_THAT(paused.tab_ids_for("local", "u"), ElementsAre("t1"));
  EXPECT_THAT(paused.space_ids_for("local", "u"), ElementsAre("s1"));
  EXPECT_EQ(paused.count_for("far_ssh:r", "old"), 1u);
}

class PausedFileTest : public testing::Test {
 protected:
  testing::TempFolder folder_;
  const std::string path_ = folder_ / "paused-v1.json";
};

TEST_F(PausedFileTest, IsWrittenOnceSomethingWasPaused) {
  // Neither call has anything to write: the first has no difference, the second resumes a tab that
  // no file holds. The folder stays empty, without even a lock file.
  EXPECT_TRUE(save_paused(folder_.path(), {}, {}));
  EXPECT_TRUE(save_paused(folder_.path(), {.tabs = {{"local", "u", "t"}}}, {}));
  EXPECT_TRUE(std::filesystem::is_empty(folder_.path()));

  PausedRegistry paused{.spaces = {{"local", "u", "s"}}, .tabs = {{"far_ssh:r", "u", "t"}}};
  ASSERT_TRUE(save_paused(folder_.path(), {}, paused));
  // Compared byte for byte, so the order of the fields, the indentation and the missing newline at
  // the end are all fixed.
  EXPECT_EQ(read_file(path_), R"({
  "version": 1,
  "spaces": [
    {
      "source": "local",
      "instance_uuid": "u",
      "space_id": "s"
    }
  ],
  "tabs": [
    {
      "source": "far_ssh:r",
      "instance_uuid": "u",
      "tab_id": "t"
    }
  ]
})");
  EXPECT_EQ(load_paused(folder_.path()), paused);
  // Once written, the file stays, with empty lists, when the last pause is gone.
  ASSERT_TRUE(save_paused(folder_.path(), paused, {}));
  EXPECT_EQ(read_file(path_), "{\n  \"version\": 1,\n  \"spaces\": [],\n  \"tabs\": []\n}");
}

TEST_F(PausedFileTest, TwoClientsThatPauseInTurnsKeepEverything) {
  const PausedRegistry start{.tabs = {{"local", "u", "both"}, {"far_wss:gone", "u", "t"}}};
  ASSERT_TRUE(save_paused(folder_.path(), {}, start));
  // Both clients start from the same copy and never load again, so each soon has an outdated view
  // of the file.
  PausedRegistry one = start, other = start;
  // Passes the client's registry from before and after the act, so that a save carries this one
  // change.
  auto change = [&](PausedRegistry& client, auto act) {
    PausedRegistry before = client;
    act(client);
    return save_paused(folder_.path(), before, client).has_value();
  };
  EXPECT_TRUE(change(one, [](auto& client) { client.pause_tab("local", "u", "one"); }));
  EXPECT_TRUE(forget_server_paused(folder_.path(), "gone"));
  // `other` still holds the tab of `far_wss:gone` and knows nothing of `one`. Both are the same
  // before and after its act, so the first doesn't come back and the second isn't lost.
  EXPECT_TRUE(change(other, [](auto& client) { client.pause_tab("local", "u", "other"); }));
  EXPECT_TRUE(change(one, [](auto& client) { client.resume_tab("local", "u", "", "both", {}); }));
  EXPECT_EQ(load_paused(folder_.path())->tabs,
            std::set<PausedTabKey>({{"local", "u", "one"}, {"local", "u", "other"}}));
}

TEST_F(PausedFileTest, IsNotOverwrittenWhereItCannotBeReadOrSomebodyElseWrites) {
  const PausedRegistry paused{.tabs = {{"local", "u", "t"}}};
  write_file(path_, "{broken");
  // Adding and removing are both refused, and the broken text stays as it was.
  EXPECT_FALSE(save_paused(folder_.path(), {}, paused));
  EXPECT_FALSE(save_paused(folder_.path(), paused, {}));
  EXPECT_EQ(read_file(path_), "{broken");

  std::filesystem::remove(path_);
  platform::File held = lock_settings(folder_ / "paused-v1.lock").value();
  // The lock is held by `held`, so the save gives up with `WouldBlock` and writes nothing.
  auto saved = save_paused(folder_.path(), {}, paused);
  ASSERT_FALSE(saved);
  EXPECT_EQ(saved.error().kind, base::ErrorKind::WouldBlock);
  EXPECT_FALSE(std::filesystem::exists(path_));
}

TEST_F(PausedFileTest, OnlyTheExactRecordIsRead) {
  struct Case {
    std::string text;
    std::string error;  // after the path; without its place in the text
  };
  // The first case is accepted: records may be arrays, the fields come in another order, and the
  // repeated tab falls together in the set.
  const Case cases[] = {
      {R"({"tabs":[["local","u","t"],["local","u","t"]],"version":1,"spaces":[]})", ""},
      {R"({"version":2,"spaces":[],"tabs":[]})", ": invalid paused-v1 record"},
      {R"({"version":1,"spaces":[],"tabs":[["local","u"," "]]})", ": invalid paused-v1 record"},
      {R"({"version":1,"spaces":[]})", ": missing field `tabs`"},
      {R"({"version":1,"spaces":[],"tabs":[],"more":1})",
       ": unknown field `more`, expected one of `version`, `spaces`, `tabs`"},
      {R"({"version":1,"spaces":[],"tabs":[]}x)", ": trailing characters"},
  };
  for (const Case& c : cases) {
    write_file(path_, c.text);
    auto paused = load_paused(folder_.path());
    std::string error = paused ? "" : paused.error().text;
    // Cuts off the position. Where the text has no " at line ", `find` gives `npos` and the whole
    // error is kept.
    EXPECT_EQ(error.substr(0, error.find(" at line ")), c.error.empty() ? "" : path_ + c.error);
  }
  std::filesystem::remove(path_);
  // A folder in the file's place is an error, unlike a missing file, which would load as an empty
  // registry.
  std::filesystem::create_directory(path_);
  EXPECT_EQ(load_paused(folder_.path()).error().text, path_ + " is not a regular file");
}

TEST_F(PausedFileTest, ForgetsAServerWithThePlacesBehindIt) {
  // Without a file there is nothing to forget, and that succeeds without creating anything.
  EXPECT_TRUE(forget_ssh_route_paused(folder_.path(), "r1"));
  EXPECT_TRUE(std::filesystem::is_empty(folder_.path()));
  // `far_ssh:r10` starts with the name that is forgotten and must stay. The first call takes
  // `far_ssh:r1` and the place behind it, the second the two `far_wss:r1` entries.
  PausedRegistry paused{.tabs = {{"far_ssh:r1", "u", "t"},
                                 {"far_ssh:r10", "u", "t"},
                                 {"far_wss:r1", "u", "t"},
                                 {"fleet:far_ssh:r1/x", "u", "t"},
                                 {"fleet:far_wss:r1/x", "u", "t"}}};
  ASSERT_TRUE(save_paused(folder_.path(), {}, paused));
  ASSERT_TRUE(forget_ssh_route_paused(folder_.path(), "r1"));
  ASSERT_TRUE(forget_server_paused(folder_.path(), "r1"));
  EXPECT_EQ(load_paused(folder_.path())->tabs, std::set<PausedTabKey>({{"far_ssh:r10", "u", "t"}}));
}

}  // namespace
}  // namespace corvel
