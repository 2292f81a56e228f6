/*
 * Checks the list through its printed form and through the pane that ends up selected. The sample
 * servers come from a short notation, and each case shows them, then types, folds, moves or shows
 * changed servers, and compares the outcome. Pane ids are numbered in the order of the notation
 * and start again in each session, so the same id exists on both servers and a result has to tell
 * which one it means.
 */
#include "corvel/palette/server_tree.h"

#include <gtest/gtest.h>

#include "corvel/palette/testing/sample_session.h"

namespace corvel {
namespace {

constexpr SlotId this_machine{1};
constexpr SlotId far_machine{2};

std::vector<ConnectedServer> servers(
    std::string_view first = "Проект[Сборка: make vim! | Логи: tail] A[: bash]") {
  // In the expected texts "!" turns into a pane that waits for an answer and "~" into one that
  // sleeps. The paused "t1" is the tab "Сборка".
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

std::string shown(const ServerTree& list) {
  std::string text;
  for (size_t i = 0; i < list.rows().size(); ++i) {
    const ServerRow& row = list.rows()[i];
    // The kind's number is the indent: none for a server, one for a space, two for a tab, three
    // for a pane. A pane keeps its three even where no tab or space row stands above it.
    text += (list.selected() == i ? ">" : " ") + std::string(static_cast<size_t>(row.kind), ' ') +
            list.title(row);
    std::string detail = list.detail(row);
    text += detail.empty() ? "\n" : " | " + detail + "\n";
  }
  return text;
}

TEST(ServerTree, PutsAllServersIntoOneList) {
  ServerTree list;
  list.show(servers(), {this_machine, "p2"});
  // Both make and vim are paused, yet the totals say 1, since they share a tab. "A" and its only
  // tab have no rows: bash carries the label.
  EXPECT_EQ(shown(list),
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
  // Folding hides vim, the selected pane, and the selection falls to the heading of its server.
  list.toggle(this_machine);
  EXPECT_TRUE(shown(list).starts_with(">Локально")) << "what hides the shown terminal";
  EXPECT_FALSE(shown(list).contains("Проект"));
  std::vector<ConnectedServer> one = servers();
  one.pop_back();
  list.show(std::move(one), {this_machine, "p2"});
  EXPECT_FALSE(list.is_open());
  EXPECT_EQ(shown(list), "");
}

TEST(ServerTree, FindsAServerByItsNameAndWhatIsInIt) {
  struct Case {
    const char* typed;
    const char* rows;
  };
  const Case cases[] = {
      {"work ss", " work | панели: 1\n  Дом | панели: 1\n>   ssh | Спит · /home/me\n"},
      {"логи",
       " Локально | панели: 1 · активный\n  Проект | панели: 1\n   Логи (1)\n"
       ">   tail | Ожидание · /home/me\n"},
      {"nobody", ""},
  };
  for (const Case& c : cases) {
    ServerTree list;
    list.show(servers(), {this_machine, "p2"});
    // Both servers are folded before typing, so the rows expected below also prove that typed
    // words open them.
    list.toggle(this_machine);
    list.toggle(far_machine);
    list.set_filter(FilterWords(c.typed));
    EXPECT_EQ(shown(list), c.rows) << c.typed;
  }
}

/// "13" with numbered terminals, and "work" with those and more.
struct Numbered {
  // The label "13" contains both "1" and "3", so typing either lists all panes here, whatever
  // their names. The cases need these rivals, which stand earlier in the list than the right
  // answer.
  const ConnectedServer first{.slot = this_machine,
                              .label = "13",
                              .target = "near",
                              .session = sample_session("A[1: 1 | 2: 2]")};
  const ConnectedServer second{.slot = far_machine,
                               .label = "work",
                               .target = "far",
                               .session = sample_session("A[1: 1 | 2: 2] B[1: 1 | 3: vim]")};
  const ServerTree::Active at_work{far_machine, "p3", {"brain", "s2"}};
  ServerTree list;

  std::string selected() const {
    if (!list.selected()) return "none";
    // The target comes first because "p1" and "p2" exist on both servers.
    const PaneKey pane = list.pane_key(*list.selected_row());
    return pane.target + " " + pane.pane_id;
  }
  std::string type(const char* typed) {
    list.set_filter(FilterWords(typed));
    return selected();
  }
};

TEST(ServerTree, AWholeNameLeadsToTheNearestTerminalThatHasIt) {
  Numbered servers;
  servers.list.show({servers.first, servers.second}, servers.at_work);
  EXPECT_EQ(servers.type("1"), "far p3") << "in the shown terminal's space";
  EXPECT_EQ(servers.type("2"), "far p2") << "on its server";
  EXPECT_EQ(servers.type("3"), "far p4") << "the first one has the letter in its name";
  // The server and "s2" are as before, but the other part of the space differs. Nearness no longer
  // decides, and the first "1" in the list wins.
  servers.list.show({servers.first, servers.second}, {far_machine, "", {"lost", "s2"}});
  EXPECT_EQ(servers.type("1"), "near p1") << "the shown terminal was on none of them";
}

TEST(ServerTree, WhatChangesLeadsNowhereElse) {
  Numbered servers;
  servers.list.show({servers.first, servers.second}, servers.at_work);
  servers.type("1");
  servers.list.move_selection(1);
  const std::string chosen = servers.selected();
  // The servers swap places, so every index changes while slot and pane id stay the same.
  servers.list.show({servers.second, servers.first}, servers.at_work);
  EXPECT_EQ(servers.selected(), chosen);

  EXPECT_EQ(servers.type("2"), "far p2");
  ConnectedServer changed = servers.second;
  changed.session = sample_session("A[1: 1]");
  // The first round removes p2, the second brings it back. It must stay unselected in both, as the
  // return of a row is no choice by the user.
  for (const ConnectedServer& now : {changed, servers.second}) {
    servers.list.show({servers.first, now}, servers.at_work);
    EXPECT_EQ(servers.selected(), "none") << "Enter must not open what the user didn't mean";
  }
  // Typing something new ends the state without a selection.
  EXPECT_EQ(servers.type("vim"), "far p4");
}

TEST(ServerTree, StepsOverTabsAndKeepsItsRow) {
  ServerTree list;
  list.show(servers(), {this_machine, "p1"});
  auto selected = [&] { return list.title(*list.selected_row()); };
  list.move_selection(-1);
  EXPECT_EQ(selected(), "Проект") << "a tab can't be selected";
  // Starting from "Проект" the three steps are make, vim and tail; the tab rows between them cost
  // nothing.
  list.move_selection(3);
  EXPECT_EQ(selected(), "tail");
  // A new space in front shifts the numbering: tail was p3, and now vim is.
  list.show(servers("Новый[: x] Проект[Сборка: make vim | Логи: tail]"), {this_machine, "p1"});
  EXPECT_EQ(selected(), "vim") << "the same pane, by its id";
  list.move_selection(100);
  EXPECT_EQ(selected(), "ssh");
  list.move_selection(-100);
  EXPECT_EQ(selected(), "Локально");
  list.set_filter(FilterWords("h"));
  // With nothing typed the same move reached the heading "Локально"; now it ends on the first
  // pane.
  list.move_selection(-100);
  EXPECT_EQ(selected(), "x") << "what matches, and no group";
}

}  // namespace
}  // namespace corvel
