// What is made of a brain's records without a connection.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/json/parse.h"
#include "corvel/backend/pane_steps.h"
#include "corvel/backend/projection.h"
#include "corvel/backend/source_caption.h"
#include "headless/session/snapshot.h"

namespace corvel {
namespace {

using headless::DecodedSnapshot;

// Builds a snapshot in chained calls. Nothing is checked on the way, so a test can add records
// that contradict each other and see what the projection makes of them.
struct Session {
  DecodedSnapshot snapshot;

  Session& space(std::string id, std::string label, std::optional<std::string> root = {}) {
    snapshot.spaces.push_back(std::make_shared<headless::WorkspaceInfo>(headless::WorkspaceInfo{
        .workspace_id = std::move(id), .label = std::move(label), .cwd = std::move(root)}));
    return *this;
  }
  Session& tab(std::string id, std::string space, std::string label = {}) {
    snapshot.tabs.push_back(std::make_shared<headless::TabInfo>(headless::TabInfo{
        .tab_id = std::move(id), .workspace_id = std::move(space), .label = std::move(label)}));
    return *this;
  }
  Session& pane(headless::PaneInfo info) {
    snapshot.panes.push_back(std::make_shared<headless::PaneInfo>(std::move(info)));
    return *this;
  }
  // The attention state takes in this snapshot first, under the same uuid and number that the
  // projection is then given. A null result means that the records make no tree.
  std::shared_ptr<ProjectedSession> tree() const {
    AttentionState attention;
    attention.update("uuid", 1, snapshot);
    return project_session(snapshot, attention, {"local", "uuid", 1});
  }
};

// The defaults fit the space "s" and the tab "t" that the tests add, so a pane is out of place
// only where a test says so.
headless::PaneInfo pane(std::string id, std::string space = "s", std::string tab = "t") {
  return {.pane_id = std::move(id), .workspace_id = std::move(space), .tab_id = std::move(tab)};
}

TEST(Projection, APaneIsCalledByTheFirstNameThatSaysAnything) {
  struct Case {
    const char* name;
    headless::PaneInfo pane;
    std::string title;
    std::string directory = "/root";
  };
  auto with = [](auto change) {
    headless::PaneInfo info = pane("p");
    change(info);
    return info;
  };
  // The label beats the title, the stripped terminal title beats the tab's label, and the id
  // remains when the tab lies in another space. Blank names are skipped, but a folder of one blank
  // is kept: in the last case the empty foreground_cwd gives way to cwd.
  const Case cases[] = {
      {"its own label first", with([](auto& p) { p.label = "build", p.title = "vim"; }), "build"},
      {"blank names say nothing", with([](auto& p) { p.label = " ", p.title = "vim"; }), "vim"},
      {"the title without decoration",
       with([](auto& p) { p.terminal_title = "* zsh", p.terminal_title_stripped = "zsh"; }), "zsh"},
      {"the tab's label", pane("p"), "Tab"},
      {"not that of another space's tab", pane("p", "s", "foreign"), "p"},
      {"a blank folder is a folder, an empty one isn't",
       with([](auto& p) { p.foreground_cwd = "", p.cwd = " "; }), "Tab", " "},
  };
  for (const Case& c : cases) {
    Session session;
    session.space("s", "Space", "/root").space("s2", "").tab("t", "s", "Tab");
    session.tab("foreign", "s2", "Foreign").pane(c.pane);
    // Taken from the flat list and not from tree(), which is null for the pane whose tab lies in
    // another space.
    ProjectedRow row = project_spaces(session.snapshot, "uuid").at(0);
    EXPECT_EQ(row.title, c.title) << c.name;
    EXPECT_EQ(row.directory, c.directory) << c.name;
    EXPECT_EQ(row.space_label, "Space") << c.name;
  }
}

TEST(Projection, TellsWhatEachPaneDoes) {
  using headless::AgentStatus;
  using headless::ProgramState;
  struct Case {
    std::string state;
    AgentStatus agent;
    std::optional<ProgramState> program;
  };
  // Working on either side gives "working". Otherwise a program's state, where there is one,
  // decides over an Idle or Unknown agent: Idle turns "unknown" into "idle", and Other turns
  // "idle" into "unknown".
  const Case cases[] = {
      {"idle", AgentStatus::None, {}},
      {"working", AgentStatus::Working, ProgramState::Idle},
      {"working", AgentStatus::Idle, ProgramState::Working},
      {"unknown", AgentStatus::Unknown, {}},
      {"idle", AgentStatus::Unknown, ProgramState::Idle},
      {"unknown", AgentStatus::Idle, ProgramState::Other},
      {"blocked", AgentStatus::Blocked, {}},
      {"done", AgentStatus::Done, {}},
  };
  for (const Case& c : cases) {
    headless::PaneInfo info = pane("p");
    info.agent_status = c.agent;
    if (c.program) info.program_status = {.state = *c.program};
    // Copied after both states are set, so "dormant" must outrank each state in the table.
    headless::PaneInfo hidden = info;
    hidden.pane_id = "hidden";
    hidden.dormant = true;
    Session session;
    auto tree = session.space("s", "").tab("t", "s").pane(info).pane(hidden).tree();
    const std::vector<PaneNode>& panes = tree->spaces[0].tabs[0].panes;
    EXPECT_EQ(panes[0].state, c.state);
    EXPECT_EQ(panes[1].state, "dormant");
    EXPECT_EQ(tree->rows.size(), 1u) << "a hidden pane has no row";
  }
}

TEST(Projection, ATreeWhosePartsDontFitIsNone) {
  // Made anew for each check, since the builder changes the session that it is called on. The
  // checks below each add one misfit to records that make a tree by themselves.
  auto good = [] {
    Session session;
    session.space("s", "").space("s2", "").tab("t", "s").pane(pane("p"));
    return session;
  };
  EXPECT_TRUE(good().tree());
  EXPECT_FALSE(good().space("s", "again").tree());
  EXPECT_FALSE(good().space(" ", "blank").tree());
  // A tab id may occur once in the whole session, not once in each space.
  EXPECT_FALSE(good().tab("t", "s2").tree());
  EXPECT_FALSE(good().tab("t2", "nowhere").tree());
  EXPECT_FALSE(good().pane(pane("p")).tree());
  EXPECT_FALSE(good().pane(pane("p2", "s2", "t")).tree());
  Session lost = good().pane(pane("p2", "s", "nowhere"));
  EXPECT_FALSE(lost.tree());
  EXPECT_EQ(project_spaces(lost.snapshot, "uuid").size(), 2u) << "but each pane is listed";
}

TEST(PaneSteps, LeaveOutPausedPanes) {
  struct Case {
    std::vector<bool> paused;
    size_t from;
    int64_t step;
    size_t to;
  };
  // Paused panes don't count as steps, and both ends wrap. Among three panes 7 steps from 0 lead
  // as far as 1, and -7 as far as -1. With pane 1 paused, 2 steps from 0 go to 2 and back to 0. A
  // step may start on a paused pane, and when all are paused the start is returned.
  const Case cases[] = {
      {{0, 0, 0}, 1, 1, 2},  {{0, 0, 0}, 2, 1, 0}, {{0, 0, 0}, 0, -1, 2}, {{0, 0, 0}, 0, 7, 1},
      {{0, 0, 0}, 0, -7, 2}, {{0, 1, 0}, 0, 1, 2}, {{0, 1, 0}, 0, 2, 0},  {{0, 1, 0, 0}, 1, 1, 2},
      {{0, 1, 0}, 1, -1, 0}, {{0, 1, 0}, 1, 0, 1}, {{0, 0, 1}, 2, 1, 0},  {{1, 0, 0}, 0, -1, 2},
      {{1, 1}, 0, 1, 0},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(step_unpaused(c.paused, c.from, c.step), c.to)
        << testing::PrintToString(c.paused) << " from " << c.from << " by " << c.step;
  }
}

TEST(SourceCaption, TheUsersNameWins) {
  EXPECT_EQ(source_caption({.pooled = "Pool", .source_key = "local", .given = "Mine"}), "Pool");
  EXPECT_EQ(source_caption({.source_key = "local", .given = "Mine", .attached = "x"}), "Mine");
  EXPECT_EQ(source_caption({.source_key = "far", .server = "Box", .attached = "x"}), "Box");
  // For "local" the server's name is passed over for the attached one, unlike "far" above.
  EXPECT_EQ(source_caption({.source_key = "local", .server = "Box", .attached = "x"}), "x");
  EXPECT_EQ(source_caption({.attached = "local"}), "Локально");
}

TEST(SourceCaption, AListSaysHowEachConnectionIsDoing) {
  EXPECT_EQ(pool_entry_caption({}), "○ не подключён");
  EXPECT_EQ(pool_entry_caption({SourceState::Connecting{}}), "… подключение");
  // Russian counts go by the last digit, except for 11 to 14, which take the form of 5. So 21 is
  // like 1, but 111 and 112 are like 11.
  for (const auto& [panes, text] : std::map<size_t, std::string>{{0, "панелей"},
                                                                 {1, "панель"},
                                                                 {2, "панели"},
                                                                 {5, "панелей"},
                                                                 {11, "панелей"},
                                                                 {14, "панелей"},
                                                                 {21, "панель"},
                                                                 {22, "панели"},
                                                                 {111, "панелей"},
                                                                 {112, "панелей"}})
    EXPECT_EQ(pool_entry_caption({SourceState::Attached{panes}}),
              fmt::format("● {} {}", panes, text));
  // This reason gets the circle of a source that isn't connected. The others get a cross and the
  // trimmed reason, or "оффлайн" when nothing is left of it.
  EXPECT_EQ(pool_entry_caption({SourceState::Failed{"Не запущен"}}), "○ Не запущен");
  EXPECT_EQ(pool_entry_caption({SourceState::Failed{" no route\n"}}), "× no route");
  EXPECT_EQ(pool_entry_caption({SourceState::Failed{"  "}}), "× оффлайн");
}

}  // namespace
}  // namespace corvel
