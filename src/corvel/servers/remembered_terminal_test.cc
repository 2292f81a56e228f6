/*
 * Runs prepare_first_terminal and the forgetting of terminals against real files in a temporary
 * folder. The fixture has one brain with live panes p1 and p2, and a record of p2 that the tests
 * alter field by field. Besides the pane that is chosen, the tests compare revisions, which show
 * whether the record was written at all. They also check the pool, since the brain must get in
 * there even when the record stays.
 */
#include "corvel/servers/remembered_terminal.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "corvel/profile/profile_state.h"
#include "corvel/servers/pool_file.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using headless::ExactTerminal;
using headless::FarWss;
using headless::FleetPlace;
using headless::LastActive;
using headless::LocalMux;
using headless::ServersList;
using testing::read_file;
using testing::write_file;

class RememberedTerminal : public testing::Test {
 protected:
  // Turns the three outcomes into text: ready, a client that runs, or the error.
  std::string prepare(const RunningBrain& brain) {
    auto prepared = prepare_first_terminal(config_, brain);
    if (!prepared) return prepared.error().text;
    return *prepared == FirstTerminal::Ready ? "ready" : "a client runs";
  }
  void remember(const LastActive& value) {
    StateStore store(path_);
    ASSERT_TRUE(store.claim());
    ASSERT_TRUE(store.save_checked(value));
  }
  // For tests where a record must exist: a missing one has no value to take.
  VersionedDoc<LastActive> remembered() {
    return StateStore(path_).load<LastActive>().value().value();
  }

  // The order matters: config_ is built from folder_ and path_ from config_. The config folder
  // itself is not made here, so the first call starts without one.
  testing::TempFolder folder_;
  const std::string config_ = folder_ / "config";
  const std::string path_ = last_active_path(config_);
  const RunningBrain brain_{"main", "uuid", "boot", {"p1", "p2"}};
  const ExactTerminal second_{.source = LocalMux{},
                              .pinned = true,
                              .instance = "main",
                              .uuid = "uuid",
                              .boot = "boot",
                              .pane = "p2"};
};

// The first live pane, p1, is taken because nothing is remembered. The instance "main" appears in
// the record but not in its source, where the default has no name.
TEST_F(RememberedTerminal, AFreshMachineGetsBothFiles) {
  EXPECT_EQ(prepare(brain_), "ready");
  EXPECT_EQ(read_file(path_),
            R"({"version":1,"revision":1,"value":{"Exact":{"source":{"kind":"local_mux"},)"
            R"("binding":null,"revision":null,"pinned":true,"instance":"main","uuid":"uuid",)"
            R"("boot":"boot","pane":"p1"}}})");
  EXPECT_EQ(read_file(config_ + "/far-v1/pool-v1.json"), R"({
  "version": 1,
  "entries": [
    {
      "source": {
        "kind": "local_mux"
      },
      "label": "Локально"
    }
  ]
})");
  // Folders are for their owner alone with 0700, files with 0600, at each level that was made.
  for (const char* name : {"", "/far-v1", "/far-v1/pool-v1.json", "/far-v1/last-active-v1.json"}) {
    auto info = platform::disk().info(config_ + name).value();
    EXPECT_EQ(info.mode, info.kind == platform::FileKind::Folder ? 0700u : 0600u) << name;
  }
}

TEST_F(RememberedTerminal, OnlyALivePaneOfThisBrainStays) {
  auto with = [&](auto change) {
    ExactTerminal terminal = second_;
    change(terminal);
    return LastActive(terminal);
  };
  struct Case {
    const char* name;
    LastActive before;
    std::string pane;
    bool rewritten;
  };
  // Each case changes one thing in a record that would otherwise be kept. An ended pane, another
  // boot and another uuid all lead to p1. Where only pinned differs, p2 stays but the record is
  // still written, because it is compared as a whole.
  const Case cases[] = {
      {"a live pane", second_, "p2", false},
      {"a pane that ended", with([](auto& t) { t.pane = "p3"; }), "p1", true},
      {"an earlier run", with([](auto& t) { t.boot = "old"; }), "p1", true},
      {"another brain", with([](auto& t) { t.uuid = "old"; }), "p1", true},
      {"before it was in the pool", with([](auto& t) { t.pinned = false; }), "p2", true},
      {"the servers", ServersList{}, "p1", true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    remember(c.before);
    uint64_t revision = remembered().revision;
    EXPECT_EQ(prepare(brain_), "ready");
    ExactTerminal wanted = second_;
    wanted.pane = c.pane;
    EXPECT_EQ(remembered().value, LastActive(wanted));
    // The flag adds 0 or 1: a record that was already right keeps its revision, any other is
    // written exactly once.
    EXPECT_EQ(remembered().revision, revision + c.rewritten);
  }
}

TEST_F(RememberedTerminal, WhoeverLeftAFarTerminalComesBackToIt) {
  ExactTerminal far = second_;
  // Everything but the source still matches the local brain, so the source alone must decide. The
  // record stays to the last field, yet the brain joins the pool.
  far.source = headless::FarSsh{"s"};
  remember(far);
  VersionedDoc<LastActive> before = remembered();
  EXPECT_EQ(prepare(brain_), "ready");
  EXPECT_EQ(remembered(), before);
  EXPECT_TRUE(pool_contains_source(read_pool_file(config_)->entries, LocalMux{}));
}

TEST_F(RememberedTerminal, DamagedFilesDoNotKeepTheTerminalAway) {
  EXPECT_EQ(prepare(brain_), "ready");
  // One text is empty, the other is valid JSON with a terminal that lacks its fields. Both files
  // are damaged at once, and both must be usable after a single call.
  for (const char* text : {"", R"({"version":1,"revision":7,"value":{"Exact":{}}})"}) {
    write_file(path_, text);
    write_file(config_ + "/far-v1/pool-v1.json", text);
    EXPECT_EQ(prepare(brain_), "ready");
    EXPECT_EQ(std::get<ExactTerminal>(remembered().value).pane, "p1");
    EXPECT_TRUE(pool_contains_source(read_pool_file(config_)->entries, LocalMux{}));
  }
}

TEST_F(RememberedTerminal, ANamedBrainJoinsThePool) {
  ASSERT_TRUE(write_pool_file(config_, {{FarWss{"s"}, "офис"}}));
  EXPECT_EQ(prepare({"work", "uuid", "boot", {"p"}}), "ready");
  // The new row goes behind the existing one, and its label names the instance because it is not
  // the default.
  EXPECT_EQ(read_pool_file(config_)->entries,
            (std::vector<PoolEntry>{{FarWss{"s"}, "офис"}, {LocalMux{"work"}, "Локально (work)"}}));
  EXPECT_EQ(std::get<ExactTerminal>(remembered().value).source, SourceKind(LocalMux{"work"}));
  // This name passes the check of the brain; it is the pool that refuses it, hence the pool's
  // error text.
  EXPECT_EQ(prepare({"a.b", "uuid", "boot", {"p"}}), "Invalid Corvel server pool record.");
}

TEST_F(RememberedTerminal, NothingChangesWhileAClientRunsOrWithoutATerminal) {
  // Holds the locks of a running client until the reset below.
  std::shared_ptr<ProfileState> client = take_start_locks(config_);
  EXPECT_EQ(prepare(brain_), "a client runs");
  client.reset();
  const char* nothing = "the brain names no terminal that can be opened";
  // No pane at all, a blank boot id and a pane with a line break are each refused before the
  // folder is made.
  EXPECT_EQ(prepare({"main", "uuid", "boot", {}}), nothing);
  EXPECT_EQ(prepare({"main", "uuid", " ", {"p"}}), nothing);
  EXPECT_EQ(prepare({"main", "uuid", "boot", {"p\n"}}), nothing);
  EXPECT_FALSE(std::filesystem::exists(config_ + "/far-v1"));
}

TEST_F(RememberedTerminal, IsForgottenWithItsServer) {
  SourceKind server = FarWss{"s"};
  forget_terminals_of_source(config_, server);
  // Forgetting must not create a record where there was none.
  EXPECT_FALSE(std::filesystem::exists(path_));
  ExactTerminal terminal = second_;
  // The server is remembered once directly and once through a fleet place behind it; forgetting
  // the server has to reach both.
  for (const SourceKind& source :
       {server, SourceKind(FleetPlace{std::make_shared<SourceKind>(server), "p"})}) {
    terminal.source = source;
    remember(terminal);
    VersionedDoc<LastActive> before = remembered();
    forget_terminals_of_source(config_, FarWss{"other"});
    EXPECT_EQ(remembered(), before);
    forget_terminals_of_source(config_, server);
    // The record is replaced, not deleted: the list of servers is saved under the next revision.
    EXPECT_EQ(remembered(), (VersionedDoc<LastActive>{1, before.revision + 1, ServersList{}}));
  }
}

}  // namespace
}  // namespace corvel
