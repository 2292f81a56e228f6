#include "corvel/palette/server_tree.h"

#include <gtest/gtest.h>

#include "corvel/palette/testing/sample_session.h"

namespace corvel {
namespace {

constexpr SlotId this_machine{1};
constexpr SlotId far_machine{2};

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

std::string shown(const ServerTree& list) {
  std::string text;
  for (size_t i = 0; i < list.rows().size(); ++i) {
    const ServerRow& row = list.rows()[i];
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
    list.toggle(this_machine);
    list.toggle(far_machine);
    list.set_filter(FilterWords(c.typed));
    EXPECT_EQ(shown(list), c.rows) << c.typed;
  }
}

TEST(ServerTree, StepsOverTabsAndKeepsItsRow) {
  ServerTree list;
  list.show(servers(), {this_machine, "p1"});
  auto selected = [&] { return list.title(*list.selected_row()); };
  list.move_selection(-1);
  EXPECT_EQ(selected(), "Проект") << "a tab can't be selected";
  list.move_selection(3);
  EXPECT_EQ(selected(), "tail");
  list.show(servers("Новый[: x] Проект[Сборка: make vim | Логи: tail]"), {this_machine, "p1"});
  EXPECT_EQ(selected(), "vim") << "the same pane, by its id";
  list.move_selection(100);
  EXPECT_EQ(selected(), "ssh");
  list.move_selection(-100);
  EXPECT_EQ(selected(), "Локально");
  list.set_filter(FilterWords("h"));
  list.move_selection(-100);
  EXPECT_EQ(selected(), "x") << "what matches, and no group";
}

}  // namespace
}  // namespace corvel
