/*
 * Drives SessionList through its public calls and compares either the rows as shown() draws them
 * or the id of the selected pane. The sessions come from short texts in which a space holds its
 * tabs in brackets, tabs are divided by "|" and each tab's name stands before its panes. Ids count
 * up through the text: s1, t1, p1 and so on. Several tests change one list step by step, so the
 * order of their calls is part of what they check.
 */
#include "corvel/palette/session_list.h"

#include <gtest/gtest.h>

#include "corvel/palette/testing/sample_session.h"

namespace corvel {
namespace {

SessionList list_of(std::string_view session, std::optional<PaneKey> active = {}) {
  SessionList list;
  // Neither the server nor Active gets a slot, so both keep the default and the server counts as
  // the active one.
  list.show({{.target = "local", .session = sample_session(session)}}, {.pane = std::move(active)});
  return list;
}

/// The session is another one now, and nothing is shown.
void change(SessionList& list, std::string_view session, uint64_t revision) {
  list.show({{.target = "local", .session = sample_session(session, revision)}}, {});
}

/// A line for each row, ">" before the selected one.
std::string shown(const SessionList& list, bool with_details = false) {
  std::string text;
  for (size_t i = 0; i < list.rows().size(); ++i) {
    const SessionRow& row = list.rows()[i];
    // An empty optional equals no index, so without a selection no row gets the ">".
    text += list.selected() == i ? ">" : " ";
    text += row.kind == SessionRow::Kind::Leaf  ? "  "
            : row.kind == SessionRow::Kind::Tab ? " "
                                                : "";
    text += list.title(row);
    if (with_details) text += " | " + list.detail(row);
    text += "\n";
  }
  return text;
}

// The panes are p1 to p4 in this order. "vim!" waits for an answer, "tail~" sleeps, and the tab of
// "Игры" has no name and gets no row.
constexpr char busy[] = "Проект[Сборка: make vim! | Логи: tail~] Игры[: bash]";

TEST(SessionList, TellsWhatIsInEachGroup) {
  SessionList list;
  ConnectedServer server{.label = "Локально", .target = "local", .session = sample_session(busy)};
  list.show({server}, {.pane = sample_pane("p1")});
  EXPECT_EQ(shown(list, true),
            ">Проект | s1 · вкладки: 2 · панели: 3 · ждут: 1\n"
            " Игры | s2 · панели: 1\n"
            " Новая сессия | Текущая панель · Проект · s1 · /home/me\n"
            " Отсоединиться | Процесс продолжит работу\n");
  // The selection went from p1 to the folded group that hides it, so it stays on "Проект" when
  // that opens.
  list.expand_all(true);
  // Pausing t1 pauses both of its panes, yet "Проект" and "Сборка" count one pause.
  server.paused = {.spaces = {"s2"}, .tabs = {"t1"}};
  // No pane is shown now, so the command to detach goes and a new session is described by the
  // server's label.
  list.show({server}, {});
  EXPECT_EQ(shown(list, true),
            ">Проект | s1 · вкладки: 2 · панели: 3 · ждут: 1 · пауза: 1\n"
            "  Сборка | t1 · панели: 2 · ждут: 1 · пауза: 1\n"
            "   make | p1 · ‖ Пауза · Ожидание · /home/me\n"
            "   vim | p2 · ‖ Пауза · ● · Ждёт ответа · /home/me\n"
            "  Логи | t2 · панели: 1\n"
            "   tail | p3 · Спит · /home/me\n"
            " Игры | s2 · панели: 1 · пауза: 1\n"
            "   bash | p4 · ‖ Пауза · Ожидание · /home/me\n"
            " Новая сессия | Локально · Space Corvel\n");
}

TEST(SessionList, BeginsAtTheGroupThatHidesTheShownTerminal) {
  EXPECT_EQ(list_of(busy, sample_pane("p4")).selected_space()->label, "Игры");
  SessionList list = list_of(busy, sample_pane("p2"));
  list.toggle(list.rows()[0]);
  list.type("x");
  // The selection wasn't the user's choice, so p2 is looked for afresh. "Проект" is open by now
  // and "Сборка" hides it, which is still in the same space.
  list.delete_char();
  EXPECT_EQ(list.selected_space()->label, "Проект");
}

TEST(SessionList, LeavesWhatMatchesTheFilter) {
  struct Case {
    const char* typed;
    const char* rows;
  };
  // A match on a group keeps all that it holds, words may match on different levels ("проект vi"),
  // ids count as well ("bash p4"), and letter case doesn't. The commands are found by their
  // Russian and English names.
  const Case cases[] = {
      {"ПРОЕ", " Проект\n  Сборка\n>  make\n   vim\n  Логи\n   tail\n"},
      {"логи", " Проект\n  Логи\n>  tail\n"},
      {"проект vi", " Проект\n  Сборка\n>  vim\n"},
      {"bash p4", " Игры\n>  bash\n"},
      {"bash 4", " Игры\n>  bash\n"},
      {"new", ">Новая сессия\n"},
      {"оТсо", ">Отсоединиться\n"},
      {"nothing", ""},
  };
  for (const Case& c : cases) {
    SessionList list = list_of(busy, sample_pane("p1"));
    list.type(c.typed);
    EXPECT_EQ(shown(list), c.rows) << c.typed;
  }
  SessionList list = list_of(busy);
  list.type("\tvi\x1bm");
  EXPECT_EQ(list.filter(), "vim");
  // Only vim is left of "Проект": one of its two tabs and one of its three panes.
  EXPECT_TRUE(list.detail(list.rows()[0]).contains("вкладки: 1 из 2 · панели: 1 из 3"));
}

/// The selected pane.
std::string selected_pane(const SessionList& list) {
  const std::optional<RowKey>& selected = list.selected_key();
  // Also "none" when a group or a command is selected.
  return selected && selected->pane() ? selected->pane()->pane_id : "none";
}

// p1 to p3 are in s1 and p4 to p6 in s2. The last tab of B is called 3 while its pane is called
// vim.
constexpr char numbered[] = "A[1: 1 | 2: 2 | 3: 3] B[1: 1 | 2: 2 | 3: vim]";

TEST(SessionList, AWholeNameLeadsToItsTerminal) {
  struct Case {
    const char* typed;
    const char* shown_space;
    const char* selected;
  };
  // "3" fits p3 and the tab of p6, so the space of the shown pane decides, and the first one wins
  // where that space isn't listed. "34" matches nothing.
  const Case cases[] = {{"3", "s1", "p3"},     {"3", "s2", "p6"},  {"3", "closed", "p3"},
                        {" ViM ", "s1", "p6"}, {"vi", "s1", "p6"}, {"p2", "s1", "p2"},
                        {"34", "s1", "none"}};
  for (const Case& c : cases) {
    SessionList list = list_of(numbered, sample_pane("p1"));
    // The pane is the same as before and only its space differs.
    list.set_active({.pane = sample_pane("p1"), .space = {"brain", c.shown_space}});
    list.type(c.typed);
    EXPECT_EQ(selected_pane(list), c.selected) << c.typed << " in " << c.shown_space;
  }
}

TEST(SessionList, ANameLeadsToItsTerminalWhenTheListIsLate) {
  SessionList list;
  auto changes_to = [&, revision = 0](std::string_view session) mutable {
    change(list, session, ++revision);
    return selected_pane(list);
  };
  // Typed before any session is known, so each change below has to look for the name again.
  list.type("2");
  EXPECT_EQ(changes_to("A[1: 12]"), "p1") << "nothing is called so yet";
  constexpr char full[] = "A[1: 12 | 2: 2] B[1: 2]";
  // p1 was only a partial match for "2"; p2 is called exactly that and takes over.
  EXPECT_EQ(changes_to(full), "p2");
  // Now that s2 is the active space, its pane called 2 is preferred.
  list.set_active({.space = {"brain", "s2"}});
  EXPECT_EQ(selected_pane(list), "p3");
  list.select_pane(sample_pane("p1"));
  EXPECT_EQ(changes_to(full), "p1") << "the user went there";
  // p1 is called x here and the filter hides it. Since the user chose it, p2 doesn't take its
  // place although its name fits.
  EXPECT_EQ(changes_to("A[x: x] B[2: 2]"), "none") << "that is another one";
}

TEST(SessionList, NamesThatPeopleGaveLeadToTheirTerminal) {
  const ConnectedServer other{
      .slot = SlotId{2}, .label = "far", .session = sample_session("C[x: y]")};
  // In every case p2 is the one meant, and p1 is a partial match or bears the name only through
  // its program.
  for (auto [text, typed] : {std::pair("api[2: vim | 1: make]", "api 1"),  // the other one is p1
                             {"api[2: vim | 1: make]", "ap 1"},
                             {"web-10[1: x] web-1[1: x]", "web-1"},
                             {"web-10[1: x] web-1[1: x]", "web-1 1"},
                             {"B[3: x] api[3: x]", "api 3"},
                             {"api[1: x | 3: x] B[3: x]", "api 3"},
                             {"A[api-prod: x | prod: x]", "prod"},
                             {"A[1: 2 | 2: 1]", "2"}}) {
    auto session = sample_session(text);
    ProjectedRow& first = session->spaces[0].tabs[0].panes[0].row;  // its program calls itself so
    first.title_sources = std::make_shared<PaneTitles>(PaneTitles{.stripped = first.title});
    std::vector<ConnectedServer> servers{{.target = "local", .session = session}};
    SessionList list;
    // Runs with one server and then with two; the third is added just to end the loop.
    for (; servers.size() < 3; servers.push_back(other)) {
      // type() appends, so the text of the round before has to go first.
      list.clear_filter();
      list.show(servers, {.pane = sample_pane("p1"), .space = {"brain", "s1"}});
      list.type(typed);
      EXPECT_EQ(selected_pane(list), "p2") << typed << " on " << servers.size();
    }
  }
}

TEST(SessionList, AnEmptiedFilterBringsTheSelectionBack) {
  SessionList list = list_of(busy);
  // Makes "Игры" the user's choice, without which it wouldn't come back at the end.
  list.move_selection(1);
  const std::string before = shown(list);
  EXPECT_TRUE(before.contains(">Игры"));
  list.type("п");
  list.type("р");
  // The first call goes from the pane to its tab "Сборка", the second folds that tab.
  list.expand_selected(false);
  list.expand_selected(false);
  EXPECT_EQ(shown(list), " Проект\n> Сборка\n  Логи\n   tail\n")
      << "closed while something is typed";
  list.delete_char();
  EXPECT_TRUE(shown(list).contains("vim")) << "but not for another filter";
  // The last letter is gone, and the selection that was held since the first one returns.
  list.delete_char();
  EXPECT_EQ(shown(list), before);
}

TEST(SessionList, FavoritesComeFirstInTheirGroupsAndTheirGroupsToo) {
  SessionList list = list_of("A[x: 1 2 | y: 3 4] B[: 5] C[z: 6 7]");
  list.expand_all(true);
  // p7 brings C before B, and p4 brings y before x. A and C both hold a favorite and keep their
  // order. The p1 of another target has no effect here.
  list.set_favorites({sample_pane("p7"), sample_pane("p4"), {"elsewhere", "brain", "p1"}});
  EXPECT_EQ(shown(list),
            ">A\n  y\n   4\n   3\n  x\n   1\n   2\n C\n  z\n   7\n   6\n B\n   5\n Новая сессия\n");
  list.type("6");
  EXPECT_EQ(shown(list), " C\n  z\n>  6\n");
}

TEST(SessionList, TheSelectionStopsAtTheEndsAndIsNotMovedByOthers) {
  SessionList list = list_of("A[: a] B[: b] C[: c]");
  // Nothing is above A, but the call still makes it the user's choice.
  list.move_selection(-1);
  EXPECT_TRUE(shown(list).starts_with(">A"));
  list.move_selection(10);
  EXPECT_TRUE(shown(list).contains(">Новая"));
  list.move_selection(-2);
  EXPECT_TRUE(shown(list).contains(">B"));
  change(list, "A[: a] B[: b]", 2);
  EXPECT_TRUE(shown(list).contains(">B"));

  // B is gone and was chosen, so neither A nor a command is selected instead.
  change(list, "A[: a]", 3);
  EXPECT_TRUE(list.is_cleared());
  EXPECT_FALSE(shown(list).contains(">")) << "Enter must not hit what the user didn't choose";
  // B is back, but its key was dropped, so it isn't selected again.
  change(list, "A[: a] B[: b]", 4);
  EXPECT_FALSE(list.selected());
  // Without a selection, going up enters at the last row.
  list.move_selection(-1);
  EXPECT_TRUE(shown(list).contains(">Новая"));
}

TEST(SessionList, WithoutSessionsEnterOpensANewOne) {
  SessionList list = list_of("A[: a]");
  change(list, "", 2);
  EXPECT_EQ(shown(list), ">Новая сессия\n");
  // Clearing leaves the only choice in place.
  list.clear_selection();
  EXPECT_EQ(shown(list), ">Новая сессия\n");
  // The new session ends the only choice, and as the earlier selection was cleared, nothing
  // follows it.
  change(list, "B[: b]", 3);
  EXPECT_FALSE(shown(list).contains(">")) << "somebody else has opened one";
}

TEST(SessionList, RightGoesInAndLeftGoesOut) {
  SessionList list = list_of(busy);
  std::string way;
  auto go = [&](bool right) {
    list.expand_selected(right);
    way += list.title(list.rows()[*list.selected()]) + (right ? "> " : "< ");
  };
  for (int i = 0; i < 5; ++i) go(true);
  // Right opens "Проект", goes to "Сборка", opens it, goes to make and stays there, since a pane
  // holds nothing.
  EXPECT_EQ(way, "Проект> Сборка> Сборка> make> make> ");
  way.clear();
  for (int i = 0; i < 5; ++i) go(false);
  // Left goes to the tab, folds it, goes to the space, folds that and then stays.
  EXPECT_EQ(way, "Сборка< Сборка< Проект< Проект< Проект< ");
  EXPECT_FALSE(shown(list).contains("Сборка"));

  SessionList games = list_of("Игры[1: bash]");
  games.expand_selected(true);
  games.expand_selected(true);
  EXPECT_EQ(shown(games), " Игры\n>  bash\n Новая сессия\n");
  games.expand_selected(false);
  EXPECT_TRUE(shown(games).starts_with(">Игры")) << "the tab has no row";
}

TEST(SessionList, ShowsTheNamesOfAPaneUntilAskedAgain) {
  SessionList list = list_of(busy);
  // select_pane() ignores a pane without a row, so the groups have to be open.
  list.expand_all(true);
  list.select_pane(sample_pane("p2"));
  ASSERT_TRUE(list.names());
  EXPECT_EQ(list.names()->tab, "Сборка");
  list.select_pane(sample_pane("p2"));
  EXPECT_FALSE(list.names());
  // p3 has a row and gets selected, but it doesn't run, so there are no names to show.
  list.select_pane(sample_pane("p3"));
  EXPECT_FALSE(list.names()) << "it sleeps";
}

TEST(SessionList, ABrainWithoutATreeHasItsPanes) {
  SessionList list;
  auto session = sample_session(busy);
  // No session is given, just the running panes, so tail isn't among them. The pause of t1 still
  // reaches make and vim.
  list.show({{.target = "local", .panes = session->rows, .paused = {.spaces = {}, .tabs = {"t1"}}}},
            {.pane = sample_pane("p2")});
  // bash moves to the front, and the selection follows vim by its key.
  list.set_favorites({sample_pane("p4")});
  EXPECT_EQ(shown(list, true),
            " bash | /home/me\n make | ‖ Пауза · /home/me\n>vim | ‖ Пауза · /home/me\n"
            " Новая сессия | Сервер\n Отсоединиться | Процесс продолжит работу\n");
  list.type("vim");
  EXPECT_EQ(shown(list), ">vim\n");
}

}  // namespace
}  // namespace corvel
