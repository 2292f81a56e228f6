/*
 * Checks the search on single haystacks, the marking of matches in a text, and the model as a user
 * drives it: entries arrive, text is typed, the selection moves. `pane` and `model` build the
 * input with fixed surroundings, and `shown` turns a model into one string, so that a single
 * comparison covers the order, the selection and the status.
 */
#include <gtest/gtest.h>

#include <string>

#include "corvel/jump/jump_model.h"
#include "corvel/jump/match_ranges.h"

namespace corvel {
namespace {

constexpr SlotId here{1};
constexpr SlotId there{2};

// The searched fields differ from each other, so a match tells which field it came from. The slash
// at the end of the directory has to be skipped before "work" counts as its last folder.
JumpEntry pane(std::string id, std::string title, SlotId connection = here) {
  return {.server_label = "Сервер",
          .row = {.instance_uuid = "brain",
                  .pane_id = std::move(id),
                  .space_id = "s1",
                  .tab_id = "t1",
                  .space_label = "Проект",
                  .tab_label = "Сборка",
                  .title = std::move(title),
                  .directory = "/home/me/work/"},
          .connection = connection};
}

JumpModel model(std::vector<JumpEntry> entries, std::set<std::string> favorites = {}) {
  JumpModel model({7, {"local", "brain", "p1"}}, here, "brain", std::move(favorites));
  model.set_entries(std::move(entries), here);
  return model;
}

/// Ids in their order, the selected one in brackets, then the status.
std::string shown(const JumpModel& model) {
  std::string text;
  for (size_t i = 0; i < model.rows().size(); ++i) {
    const std::string& id = model.entry(model.rows()[i]).row.pane_id;
    // An empty `selected()` equals no number, so without a selection there are no brackets.
    text += model.selected() == i ? "[" + id + "] " : id + " ";
  }
  return text + model.status();
}

TEST(JumpSearch, RanksWhereAWordStands) {
  struct Case {
    const char* typed;
    std::optional<JumpMatch> match;
  };
  // The typed case doesn't matter. "ma" begins the title (1) and "ak" is inside it (3); "work" is
  // the last folder (2) and "home" only a part of the path (4). A server gets 5 even when the word
  // is its whole label.
  const Case cases[] = {
      {"MAKE", JumpMatch{0, JumpField::Title}},     {"ma", JumpMatch{1, JumpField::Title}},
      {"ak", JumpMatch{3, JumpField::Title}},       {"сборка", JumpMatch{0, JumpField::TabLabel}},
      {"борк", JumpMatch{5, JumpField::TabLabel}},  {"work", JumpMatch{2, JumpField::Directory}},
      {"home", JumpMatch{4, JumpField::Directory}}, {"сервер", JumpMatch{5, JumpField::Server}},
      {"s1", JumpMatch{6, JumpField::SpaceId}},     {"nowhere", {}},
  };
  const JumpHaystack haystack(pane("p1", "make"));
  for (const Case& c : cases)
    EXPECT_EQ(haystack.best_field(JumpQuery(c.typed).terms[0]), c.match) << c.typed;
}

TEST(JumpSearch, ANumberAmongWordsIsAWholeOne) {
  // Typed alone, "12" may be a part of "112". Next to another word it has to be a whole number,
  // though a letter may touch it, as in "A12".
  for (auto [title, alone, among] :
       {std::tuple("A12", true, true), {"112", true, false}, {"112 12", true, true}}) {
    const JumpHaystack haystack(pane("p", title));
    EXPECT_EQ(haystack.best_field(JumpQuery("12").terms[0]).has_value(), alone) << title;
    EXPECT_EQ(haystack.best_field(JumpQuery("12 p").terms[0]).has_value(), among) << title;
  }
}

TEST(JumpSearch, HasAnEnd) {
  JumpModel list = model({pane("p1", "make")});
  list.append_text("ma");
  std::string log;
  // Six bytes a round, so one `log` is far beyond the limit, and the second has to leave a full
  // query as it is. The bounds allow a few bytes to be missing where a character of three bytes no
  // longer fits.
  for (int i = 0; i < 100'000; ++i) log += "ж 端";
  for (int i = 0; i < 2; ++i) list.append_text(log);
  EXPECT_LE(list.query().size(), 4096u);
  EXPECT_GT(list.query().size(), 4090u);
}

TEST(JumpSearch, TellsEachPlaceOnce) {
  JumpEntry entry = pane("p1", "make all");
  entry.row.title_sources = std::make_shared<PaneTitles>(PaneTitles{.terminal = "top secret"});
  const JumpHaystack haystack(entry);
  auto matches = collect_matches(haystack, JumpQuery("make all"));
  EXPECT_EQ(matches, (std::vector<JumpMatch>{{0, JumpField::Title}}));
  // No field holds this whole phrase, so the places come in the order of the words. The first is
  // the terminal title, found by number 2 although the other two titles are unset.
  matches = collect_matches(haystack, JumpQuery("secret проект"));
  ASSERT_EQ(matches.size(), 2u);
  EXPECT_EQ(field_text(entry, matches[0]), "top secret");
  EXPECT_EQ(field_text(entry, matches[1]), "Проект");
}

TEST(MatchRanges, MarkWholeCharactersInAnyCase) {
  struct Case {
    const char* text;
    const char* typed;
    std::string marked;  // each part in brackets
  };
  // The order of the typed words has no effect, and ranges that touch become one. "ß" is "SS" in
  // upper case: a hit on either S marks the whole character.
  const Case cases[] = {{"make all", "AL ma", "[ma]ke [al]l"},
                        {"Проект", "роЕ", "П[рое]кт"},
                        {"aaaa", "aa a", "[aaaa]"},
                        {"straße", "s", "[s]tra[ß]e"},
                        {"top", "x", "top"},
                        {"top", "", "top"}};
  for (const Case& c : cases) {
    std::string marked;
    size_t end = 0;
    for (MatchRange range : match_ranges(c.text, JumpQuery(c.typed).terms)) {
      std::string_view text = c.text;
      marked += text.substr(end, range.start - end);
      marked += "[" + std::string(text.substr(range.start, range.end - range.start)) + "]";
      end = range.end;
    }
    EXPECT_EQ(marked + std::string(c.text).substr(end), c.marked);
  }
}

TEST(JumpModel, PutsTheBestMatchFirst) {
  JumpModel jump = model({pane("p1", "remake"), pane("p2", "make all"), pane("p3", "all make"),
                          pane("p4", "make"), pane("p5", "top")});
  EXPECT_EQ(shown(jump), "[p1] p2 p3 p4 p5 ");
  jump.append_text("make");
  // The whole title comes first, then the one that begins with the word. "remake" and "all make"
  // both have it inside and keep the order of the entries.
  EXPECT_EQ(shown(jump), "[p4] p2 p1 p3 ");
  jump.append_text("\tall");
  EXPECT_EQ(jump.query(), "make all");
  EXPECT_EQ(shown(jump), "[p2] p3 ");
  jump.append_text("!");
  EXPECT_EQ(shown(jump), "Нет совпадений");
  jump.apply_query("  ");
  EXPECT_EQ(shown(jump), "[p1] p2 p3 p4 p5 ");
}

TEST(JumpModel, AWholeNameLeadsToTheNearestPaneThatHasIt) {
  auto in_space = [](std::string space, JumpEntry entry) {
    entry.row.space_id = std::move(space);
    return entry;
  };
  JumpModel jump = model({});
  jump.shown_space = {"brain", "s2"};
  jump.append_text("2");
  const JumpEntry other = in_space("s1", pane("2", "")), same = in_space("s2", pane("p5", "2")),
                  first = in_space("s1", pane("p3", "2"));
  // The id "2" isn't a name that somebody gave, so this pane is selected only until better ones
  // arrive.
  jump.set_entries({other}, here);
  EXPECT_EQ(shown(jump), "[2] ");
  jump.set_entries({other, first, same}, here);
  EXPECT_EQ(shown(jump), "[p5] p3 2 ") << "the list was late";
  jump.move_selection(1);
  // `same` is still the nearer one, but a selection that the user moved is kept.
  jump.set_entries({first, same}, here);
  EXPECT_EQ(shown(jump), "p5 [p3] ") << "the user went there";
}

TEST(JumpModel, ASpaceMayBeCalledLikeOthersAndATerminal) {
  JumpEntry shown_one = pane("p1", "x"), meant = pane("p2", "x");
  for (auto [entry, space] : {std::pair(&shown_one, "web 2"), {&meant, "web 1"}}) {
    entry->row.tab_label = "1";
    entry->row.space_label = entry->row.space_id = space;
  }
  // With the server "far", p1 explains only the "1" of "web 1", while the space of p2 explains
  // both words. With the server "web", p1 explains both as well, by server and tab, and only the
  // shown space decides for p2.
  for (auto [server, space] : {std::pair("far", "web 2"), {"far", "web 1"}, {"web", "web 1"}}) {
    shown_one.server_label = meant.server_label = server;
    JumpModel jump = model({shown_one, meant});
    jump.shown_space = {"brain", space};
    jump.append_text("web 1");
    EXPECT_TRUE(shown(jump).contains("[p2]")) << server << ", in " << space;
  }
}

TEST(JumpModel, WhatAProgramCallsItselfComesBehindNames) {
  JumpEntry titled = pane("p1", "2"), named = pane("p2", "shell");
  // The title equals `stripped`, so it counts as the program's own and not as a given name.
  titled.row.title_sources = std::make_shared<PaneTitles>(PaneTitles{.stripped = "2"});
  named.row.tab_label = "2";
  JumpModel jump = model({titled, named});
  jump.append_text("2");
  EXPECT_EQ(shown(jump), "[p2] p1 ");
}

TEST(JumpModel, FavoritesOfTheActiveConnectionComeFirstAndNothingTwice) {
  JumpModel jump =
      model({pane("p1", ""), pane("p2", "", there), pane("p3", ""), pane("p1", ""), pane("p2", "")},
            {"p2", "p3"});
  // p3 stands before p2 as in the entries. The p2 of the other connection is no favourite, and the
  // second p1 is dropped.
  EXPECT_EQ(shown(jump), "[p3] p2 p1 p2 ");
  EXPECT_EQ(jump.entry(jump.rows()[3]).connection, there);
  EXPECT_TRUE(jump.is_current(jump.entry(jump.rows()[2])));
}

TEST(JumpModel, KeepsTheSelectedPaneOrSaysThatItIsGone) {
  JumpModel jump = model({pane("p1", ""), pane("p2", ""), pane("p3", "")});
  jump.move_selection(-1);
  EXPECT_EQ(shown(jump), "[p1] p2 p3 ");
  jump.move_selection(1);
  jump.set_entries({pane("p0", ""), pane("p1", ""), pane("p2", "")}, here);
  EXPECT_EQ(shown(jump), "p0 p1 [p2] ");
  jump.set_entries({pane("p0", ""), pane("p1", "")}, here);
  const std::string lost = "p0 p1 Панели больше нет в списке. Выберите другую.";
  EXPECT_EQ(shown(jump), lost);
  jump.append_text("p");
  EXPECT_EQ(shown(jump), lost);
  // With nothing selected, a step back takes the last row, and the status goes away.
  jump.move_selection(-1);
  EXPECT_EQ(shown(jump), "p0 [p1] ");
  jump.move_selection(100);
  EXPECT_EQ(shown(jump), "p0 [p1] ");
  jump.set_entries({}, here);
  jump.move_selection(1);
  EXPECT_EQ(jump.selected_entry(), std::nullopt);
  EXPECT_EQ(shown(model({})), "Открытых панелей нет");

  JumpModel typed = model({pane("p1", "remake")});
  typed.append_text("make");
  // p2 is called exactly what was typed, and still doesn't take the place of the lost pane.
  typed.set_entries({pane("p2", "make")}, here);
  EXPECT_EQ(shown(typed), "p2 Панели больше нет в списке. Выберите другую.");
}

}  // namespace
}  // namespace corvel
