// The list of several servers.
#include <gtest/gtest.h>

#include "corvel/palette/session_list.h"
#include "corvel/palette/testing/sample_session.h"

namespace corvel {
namespace {

constexpr SlotId this_machine{1};
constexpr SlotId far_machine{2};

// Both servers have the target "local", so only the slot tells them apart. The first one has a
// paused tab, the second has none.
std::vector<ConnectedServer> servers(
    std::string_view first = "Проект[Сборка: make vim! | Логи: tail] A[: bash]") {
  return {{.slot = this_machine,
           .label = "Локально",
           .target = "local",
           .session = sample_session(first),
           .paused = {.spaces = {}, .tabs = {"t1"}}},
          {.slot = far_machine,
           .label = "work",
           .target = "local",
           .session = sample_session("Дом[: htop ssh~]")}};
}

std::string all_rows(const SessionList& list) {
  std::string text;
  for (size_t i = 0; i < list.rows().size(); ++i) {
    const SessionRow& row = list.rows()[i];
    // The numeric value of the kind is the indentation: 0 for a server, 1 for a space, 2 for a tab
    // and 3 for a pane in it. Reordering Kind would change all expected texts.
    text += (list.selected() == i ? ">" : " ") + std::string(static_cast<size_t>(row.kind), ' ') +
            list.title(row);
    std::string detail = list.detail(row);
    text += detail.empty() ? "\n" : " | " + detail + "\n";
  }
  return text;
}

TEST(SeveralServers, PutsAllServersIntoOneList) {
  SessionList list;
  list.show(servers(), {this_machine, sample_pane("p2")});
  // Space A has a single pane in an unnamed tab and gets no heading: bash carries the "A" in its
  // detail instead. "Дом" has an unnamed tab too, but two panes, and keeps its heading. The 4
  // panes of the first server are the 3 of "Проект" and bash.
  EXPECT_EQ(all_rows(list),
            " Локально | панели: 4 · ждут: 1 · пауза: 1 · активный\n"
            "  Проект | панели: 3 · ждут: 1 · пауза: 1\n"
            "   ‖ Сборка (2) · Пауза\n"
            "    make | ‖ Пауза · Ожидание · /home/me\n"
            ">   vim | Сейчас · ‖ Пауза · ● · Ждёт ответа · /home/me\n"
            "   Логи (1)\n"
            "    tail | Ожидание · /home/me\n"
            "    bash | A · Ожидание · /home/me\n"
            " work | панели: 2\n"
            "  Дом | панели: 2\n"
            "    htop | Ожидание · /home/me\n"
            "    ssh | Спит · /home/me\n");
  // Closing the server hides the selected vim, so the selection has to move up to the heading.
  list.toggle(list.rows()[0]);
  EXPECT_TRUE(all_rows(list).starts_with(">Локально")) << "what hides the shown terminal";
  EXPECT_FALSE(all_rows(list).contains("Проект"));
  std::vector<ConnectedServer> one = servers();
  one.pop_back();
  list.show(std::move(one), {this_machine, sample_pane("p2")});
  EXPECT_FALSE(list.has_several());
}

TEST(SeveralServers, FindsAServerByItsNameAndWhatIsInIt) {
  struct Case {
    const char* typed;
    const char* rows;
  };
  // In "work ss" the first word is found in the server's name, and only "ss" is left for the
  // panes, which leaves ssh. The headings count the matching panes alone, 1 of 2 here. "логи" is
  // the name of a tab and brings its pane along.
  const Case cases[] = {
      {"work ss", " work | панели: 1\n  Дом | панели: 1\n>   ssh | Спит · /home/me\n"},
      {"логи",
       " Локально | панели: 1 · активный\n  Проект | панели: 1\n   Логи (1)\n"
       ">   tail | Ожидание · /home/me\n"},
      {"nobody", ""},
  };
  for (const Case& c : cases) {
    // Both servers start collapsed, to show that a filter looks into them all the same.
    SessionList list({.collapsed_servers = {this_machine, far_machine}});
    list.show(servers(), {this_machine, sample_pane("p2")});
    list.type(c.typed);
    EXPECT_EQ(all_rows(list), c.rows) << c.typed;
  }
}

/// "13" with numbered terminals, and "work" with those and more.
struct Numbered {
  // The label "13" contains both "1" and "3", so these digits also match the server itself and not
  // just a terminal's name.
  const ConnectedServer first{.slot = this_machine,
                              .label = "13",
                              .target = "near",
                              .session = sample_session("A[1: 1 | 2: 2]")};
  const ConnectedServer second{.slot = far_machine,
                               .label = "work",
                               .target = "far",
                               .session = sample_session("A[1: 1 | 2: 2] B[1: 1 | 3: vim]")};
  const SessionList::Active at_work{far_machine, PaneKey{"far", "brain", "p3"}, {"brain", "s2"}};
  const SessionList::Active at_home{this_machine, PaneKey{"near", "brain", "p2"}};
  SessionList list;

  std::string selected() const {
    const std::optional<RowKey>& selected = list.selected_key();
    // Works for a selected pane only: the key of a heading has no pane to read.
    return selected ? selected->pane()->target + " " + selected->pane()->pane_id : "none";
  }
  std::string type(const char* typed) {
    // Without this the new text would be judged together with what the case before had typed.
    list.clear_filter();
    list.type(typed);
    return selected();
  }
};

TEST(SeveralServers, AWholeNameLeadsToTheNearestTerminalThatHasIt) {
  Numbered servers;
  servers.list.show({servers.first, servers.second}, servers.at_work);
  // Three terminals are called "1": near p1, far p1 and far p3. The shown one is p3 in space s2,
  // and the nearest is itself.
  EXPECT_EQ(servers.type("1"), "far p3") << "in the shown terminal's space";
  EXPECT_EQ(servers.type("2"), "far p2") << "on its server";
  EXPECT_EQ(servers.type("3"), "far p4") << "the first one has the letter in its name";
  // The slot and the space id would fit the second server, but the instance "lost" fits none, so
  // the first match in the list wins.
  servers.list.show({servers.first, servers.second}, {far_machine, {}, {"lost", "s2"}});
  EXPECT_EQ(servers.type("1"), "near p1") << "the shown terminal was on none of them";
  ConnectedServer ten = servers.first, one = servers.second;
  ten.label = "web-10";
  one.label = "web-1";
  servers.list.show({ten, one}, servers.at_home);
  // "web-1" is also the beginning of "web-10", and the shown terminal is on that server. The whole
  // name has to outweigh both, or near p2 would be selected.
  EXPECT_EQ(servers.type("web-1 2"), "far p2") << "on the server that is called so";
}

TEST(SeveralServers, TheShownTerminalIsSelectedUntilTheUserChooses) {
  Numbered servers;
  const std::vector<ConnectedServer> all{servers.first, servers.second};
  servers.list.show(all, servers.at_home);
  EXPECT_EQ(servers.selected(), "near p2");
  servers.list.show(all, servers.at_work);
  EXPECT_EQ(servers.selected(), "far p3") << "it has come behind the list";
  // From here on the choice is the user's: showing another terminal no longer moves it.
  servers.list.move_selection(1);
  servers.list.show(all, servers.at_home);
  EXPECT_EQ(servers.selected(), "far p4");
  ConnectedServer changed = servers.second;
  // Takes p4 away, the chosen pane. The selection must become empty rather than slip to a
  // neighbour.
  changed.session = sample_session("A[1: 1 | 2: 2] B[1: 1]");
  servers.list.show({servers.first, changed}, servers.at_home);
  EXPECT_EQ(servers.selected(), "none") << "it has ended";
  EXPECT_TRUE(servers.list.is_cleared());
}

TEST(SeveralServers, WhoeverComesToOneWithoutTerminalsIsAtItsHeading) {
  SessionList list;
  std::vector<ConnectedServer> all = servers();
  all[1].session = sample_session("");
  list.show(std::move(all), {far_machine});
  // The active entry names a slot and no pane, so the server's heading is all there is to select.
  EXPECT_EQ(list.selected_key(), RowKey{far_machine});
}

TEST(SeveralServers, WhatChangesLeadsNowhereElse) {
  Numbered servers;
  servers.list.show({servers.first, servers.second}, servers.at_work);
  servers.type("1");
  servers.list.move_selection(1);
  const std::string chosen = servers.selected();
  // The servers swap places, so every row number changes. The selection holds by key.
  servers.list.show({servers.second, servers.first}, servers.at_work);
  EXPECT_EQ(servers.selected(), chosen);

  EXPECT_EQ(servers.type("2"), "far p2");
  ConnectedServer changed = servers.second;
  changed.session = sample_session("A[1: 1]");
  // First p2 vanishes, then it comes back. Near p2 matches "2" as well but must not step in, and
  // the return doesn't restore the selection either; only typing again does.
  for (const ConnectedServer& now : {changed, servers.second}) {
    servers.list.show({servers.first, now}, servers.at_work);
    EXPECT_EQ(servers.selected(), "none") << "Enter must not open what the user didn't mean";
  }
  EXPECT_EQ(servers.type("vim"), "far p4");
}

TEST(SeveralServers, StepsOverTabsAndKeepsItsRow) {
  SessionList list;
  list.show(servers(), {this_machine, sample_pane("p1")});
  auto selected = [&] { return list.title(*list.selected_row()); };
  list.move_selection(-1);
  EXPECT_EQ(selected(), "Проект") << "a tab can't be selected";
  // Three steps from "Проект" are make, vim and tail, with the headings of both tabs left out.
  list.move_selection(3);
  EXPECT_EQ(selected(), "tail");
  // The new space in front shifts the ids: tail was p3, and now vim is.
  list.show(servers("Новый[: x] Проект[Сборка: make vim | Логи: tail]"),
            {this_machine, sample_pane("p1")});
  EXPECT_EQ(selected(), "vim") << "the same pane, by its id";
  // Steps beyond either end stop at the last or first row instead of wrapping round.
  list.move_selection(100);
  EXPECT_EQ(selected(), "ssh");
  list.move_selection(-100);
  EXPECT_EQ(selected(), "Локально");
  // The title "x" has no "h", but the directory /home/me has. Under a filter the first selectable
  // row is thus a pane, where it was the server's heading before.
  list.type("h");
  list.move_selection(-100);
  EXPECT_EQ(selected(), "x") << "what matches, and no group";
}

}  // namespace
}  // namespace corvel
