/*
 * Checks the status bar's texts, its path, and what is left of the row as the window narrows. Most
 * tests start from the same facts in a very wide window, change a few of them, and compare the row
 * as one string with "|" between the chips. A simple measure of 10 for each character replaces the
 * font, so the expected cuts can be worked out by hand.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>

#include "base/unicode/graphemes.h"
#include "corvel/status_bar/fit_row.h"
#include "corvel/status_bar/status_path.h"
#include "corvel/status_bar/status_texts.h"

namespace corvel {
namespace {

/// As if each character were 10 wide.
float measure(std::string_view text) {
  // The edges include both the start and the end of the text, hence one less.
  return 10 * static_cast<float>(base::grapheme_edges(text).size() - 1);
}

StatusFacts facts() {
  return {.source_caption = "local",
          .session = "Проект",
          .title = "build",
          .subtitle = "make",
          .width = 10'000};
}

// Joins the chips in the order in which they stand in the row. It shows texts only; kinds, spans
// and actions aren't compared by tests that use it.
std::string shown(const StatusChipRows& rows) {
  std::string text;
  auto add = [&](const StatusChip& chip) { text += (text.empty() ? "" : "|") + chip.text; };
  for (const StatusChip& chip : rows.lead) add(chip);
  if (rows.directory_chip) add(*rows.directory_chip);
  if (rows.agent_chip) add(*rows.agent_chip);
  for (const StatusChip& chip : rows.chips) add(chip);
  return text;
}
std::string shown(const StatusFacts& facts) {
  return shown(fit_status_row(facts, 100, measure).chips);
}

TEST(StatusTexts, CountInRussian) {
  struct Case {
    uint64_t count;
    const char* lines;
    const char* fresh;
  };
  // The form depends on the last digits, not on the size: 21 goes with 1 and 22 with 2, but 11, 12
  // and 111 go with 5. "новый" is kept for counts like 1 and 21.
  const Case cases[] = {{1, "↑ 1 строка", "NEEDS YOU 99 · 1 новый"},
                        {2, "↑ 2 строки", "NEEDS YOU 99 · 2 новых"},
                        {5, "↑ 5 строк", "NEEDS YOU 99 · 5 новых"},
                        {11, "↑ 11 строк", "NEEDS YOU 99 · 11 новых"},
                        {12, "↑ 12 строк", "NEEDS YOU 99 · 12 новых"},
                        {21, "↑ 21 строка", "NEEDS YOU 99 · 21 новый"},
                        {22, "↑ 22 строки", "NEEDS YOU 99 · 22 новых"},
                        {111, "↑ 111 строк", "NEEDS YOU 99 · 111 новых"}};
  for (const Case& c : cases) {
    StatusFacts some = facts();
    some.needs_you = 99;
    // One count feeds both texts, while the total of 99 stays the same.
    some.new_needs_you = some.scrollback = c.count;
    StatusTexts texts = StatusTexts::from_facts(some);
    EXPECT_EQ(texts.scrollback, c.lines);
    EXPECT_EQ(texts.needs_you, c.fresh);
  }
  // The expected values agree with a base size of 14: 16 / 14 is 1.143 and 10 / 14 is 0.714.
  for (auto [size, text] :
       {std::pair(16.f, "Масштаб 114 %"), {21.f, "Масштаб 150 %"}, {10.f, "Масштаб 71 %"}}) {
    StatusFacts some = facts();
    some.font_size = size;
    EXPECT_EQ(StatusTexts::from_facts(some).zoom, text);
  }
}

TEST(StatusPath, SaysWhereTheUserIs) {
  struct Case {
    const char* name;
    std::function<void(StatusFacts&)> change;
    std::string path;
  };
  const Case cases[] = {
      {"all", [](StatusFacts&) {}, "Локально · Проект › build · make"},
      {"another machine", [](StatusFacts& f) { f.source_caption = "localhost"; },
       "localhost · Проект › build · make"},
      {"a given name wins", [](StatusFacts& f) { f.given_name = "Дом"; },
       "Дом · Проект › build · make"},
      {"a blank name is none", [](StatusFacts& f) { f.given_name = "  "; },
       "Локально · Проект › build · make"},
      {"one title twice", [](StatusFacts& f) { f.subtitle = " build "; },
       "Локально · Проект › build"},
      {"paused", [](StatusFacts& f) { f.tab_paused = true; },
       "Локально · Проект › ‖ build · ‖ make"},
      {"a title of blanks", [](StatusFacts& f) { f.title = " \x1B\t"; },
       "Локально · Проект › make"},
      {"a space without a name", [](StatusFacts& f) { f.session = " "; },
       "Локально · build · make"},
      {"control characters", [](StatusFacts& f) { f.title = "a\tb\u2028c"; },
       "Локально · Проект › a b c · make"},
      {"no terminal", [](StatusFacts& f) { f.session.reset(); }, "Локально · Нет сессии"},
      {"something in front", [](StatusFacts& f) { f.palette_open = true; }, "Локально"},
  };
  for (const Case& c : cases) {
    StatusFacts some = facts();
    c.change(some);
    // Without budgets nothing is cut, so this compares the full path.
    EXPECT_EQ(status_caption_with_fitted_name(status_path_segments(some), {}, measure).text, c.path)
        << c.name;
  }
}

TEST(StatusRow, LosesFirstWhatCanBeMissedMostEasily) {
  StatusFacts some = facts();
  some.needs_you = 3;
  some.new_needs_you = 2;
  some.paused_tabs = 4;
  some.scrollback = 7;
  some.font_size = 21;
  some.grid_cols = 120;
  some.grid_rows = 40;
  some.directory = "/home/me/project";
  some.glass_reason = "Без стекла: недоступно";
  some.tab_paused = true;

  std::vector<std::string> steps;
  // Narrows the window by one unit at a time, so that no step in between is skipped, and notes
  // each new row. The list therefore fixes the order in which things are shortened or left out.
  for (float width = 2500; width >= 0; --width) {
    some.width = width;
    std::string row = shown(some);
    // Names that get shorter letter by letter aren't told here.
    size_t names = row.find("Локально · Проект › ‖ build · ‖ make");
    // Once the path itself is cut, the steps before it are all taken, and the rest is checked at
    // two fixed widths below.
    if (names == std::string::npos) break;
    row.replace(names, std::string("Локально · Проект › ‖ build · ‖ make").size(), "PATH");
    size_t cut = row.find("…");
    // A row with "…" shows a directory that is being cut, which would add a step for each letter.
    // Leaving it out keeps only the rows with whole texts.
    if (cut == std::string::npos && (steps.empty() || steps.back() != row)) steps.push_back(row);
  }
  const std::vector<std::string> expected = {
      "ПАУЗА|PATH|/home/me/project|NEEDS YOU 3 · 2 новых|Возобновить · 4|↑ 7 строк|Масштаб 150 %|"
      "120×40|Без стекла: недоступно|Тема: Авто",
      "ПАУЗА|PATH|/home/me/project|NEEDS YOU 3 · 2 новых|Возобновить · 4|↑ 7 строк|Масштаб 150 %|"
      "Без стекла: недоступно|Тема: Авто",
      "ПАУЗА|PATH|/home/me/project|NEEDS YOU 3 · 2 новых|Возобновить · 4|↑ 7 строк|"
      "Без стекла: недоступно|Тема: Авто",
      "ПАУЗА|PATH|NEEDS YOU 3 · 2 новых|Возобновить · 4|↑ 7 строк|Без стекла: недоступно|Тема: "
      "Авто",
      "ПАУЗА|PATH|NEEDS YOU 3 · 2 новых|Возобновить · 4|↑ 7 строк|Без стекла|Тема: Авто",
      "ПАУЗА|PATH|NEEDS YOU 3 · 2 новых|Возобновить · 4|↑ 7 строк|Без стекла|Авто",
      "ПАУЗА|PATH|NEEDS YOU 3 · 2 новых|Возобновить · 4|↑ 7|Без стекла|Авто",
      "ПАУЗА|PATH|NEEDS YOU 3 · 2 новых|‖ 4|↑ 7|Без стекла|Авто",
      "ПАУЗА|PATH|! 3 · +2|‖ 4|↑ 7|Без стекла|Авто"};
  EXPECT_EQ(steps, expected);

  some.width = 600;
  // The glass chip takes 100 for its text and 16 around it, and with it not even the first
  // characters of the path would fit, so it is dropped. The four parts of the path then share the
  // room evenly, three characters each with the "…".
  EXPECT_EQ(shown(some), "ПАУЗА|Ло… · Пр… › ‖ … · ‖ …|! 3 · +2|‖ 4|↑ 7|Авто");
  some.width = 0;
  // With no room at all, each last resort is used: the paused tabs' chip goes, the scrollback
  // keeps its arrow, and the path is a lone "…". What needs the user and the theme stay.
  EXPECT_EQ(shown(some), "ПАУЗА|…|! 3 · +2|↑|Авто");
}

TEST(StatusRow, IsNeverWiderThanItsWindow) {
  StatusFacts some = facts();
  some.needs_you = 3;
  some.scrollback = 7;
  some.directory = "/home/me/project";
  const std::string title(1'000'000, 'x');
  some.title = title;
  // Steps of 37 try many different remainders of a character's width, not just multiples of 10.
  for (float width = 500; width < 3000; width += 37) {
    some.width = width;
    StatusChipRows rows = fit_status_row(some, 100'000, measure).chips;
    // Starts with the insets at the sides, which fit_row.cc takes off the window's width as well.
    float sum = 24;
    for (const auto& chip : rows.lead) sum += chip_width(chip, rows.icons, measure);
    for (const auto& chip : rows.chips) sum += chip_width(chip, rows.icons, measure);
    if (rows.directory_chip) sum += chip_width(*rows.directory_chip, rows.icons, measure);
    EXPECT_LE(sum, width) << shown(rows);
  }
}

TEST(StatusRow, ANoticeLeavesOnlyTheThemeAndThePause) {
  StatusFacts some = facts();
  some.scrollback = 7;
  some.tab_paused = true;
  some.agent = {.text = "tests run"};
  some.notice = "Вкладка на паузе";
  // The agent is set too, but a notice goes before it.
  EXPECT_EQ(shown(some), "ПАУЗА|Вкладка на паузе|Тема: Авто");
  some.width = 300;
  // Of 300, 24 go to the insets, 66 to the paused badge, 56 to the theme and 16 to what surrounds
  // the notice. The 138 left hold 13 characters, the last being "…".
  EXPECT_EQ(shown(some), "ПАУЗА|Вкладка на п…|Авто");
  some.notice_end = " · Esc";
  // The ending takes 60 of the 138, so the notice is cut to 7 characters and the ending stays
  // whole.
  EXPECT_EQ(shown(some), "ПАУЗА|Вкладк… · Esc|Авто");
}

TEST(StatusRow, TellsWhatTheAgentDoesAndSince) {
  struct Case {
    uint64_t seconds;
    const char* text;
  };
  // The last second of "now" and the first second of each larger unit, where a wrong comparison
  // would show.
  const Case cases[] = {{59, "ИИ · сейчас: tests"},
                        {60, "ИИ · 1 мин: tests"},
                        {3600, "ИИ · 1 ч: tests"},
                        {86400, "ИИ · 1 дн: tests"}};
  for (const Case& c : cases) {
    StatusFacts some = facts();
    some.agent = {.text = "tests", .updated = 100'000 - c.seconds};
    EXPECT_EQ(fit_status_row(some, 100'000, measure).chips.agent_chip->text, c.text);
  }

  StatusFacts some = facts();
  some.width = 790;
  // Two seconds old and too long for the room, so the text starts at its third character. Seven
  // characters fit, with the "…".
  some.agent = {.text = "0123456789abcdef", .updated = 99'998, .scrolls = true};
  StatusRow row = fit_status_row(some, 100'000, measure);
  EXPECT_EQ(row.chips.agent_chip->text, "ИИ · сейчас: 234567…");
  EXPECT_EQ(row.changes_after, std::chrono::seconds(1));
  some.agent->scrolls = false;
  row = fit_status_row(some, 100'000, measure);
  EXPECT_EQ(row.chips.agent_chip->text, "ИИ · сейчас: 012345…");
  // A text that stands still changes only with its age: 60 - 2 seconds from now.
  EXPECT_EQ(row.changes_after, std::chrono::seconds(58));
}

TEST(FitText, KeepsWholeCharacters) {
  EXPECT_EQ(fit_text_to_width("short", 50, CutMode::Head, measure), "short");
  EXPECT_EQ(fit_text_to_width("0123456789", 50, CutMode::Head, measure), "0123…");
  EXPECT_EQ(fit_text_to_width("0123456789", 50, CutMode::Tail, measure), "…6789");
  // Five characters are kept beside the "…": three in front and two at the end.
  EXPECT_EQ(fit_text_to_width("0123456789", 60, CutMode::BothEnds, measure), "012…89");
  // An emoji and its skin tone are one character of width 10, so one of them fits beside the "…"
  // and isn't split.
  EXPECT_EQ(fit_text_to_width("👍🏽👍🏽👍🏽", 20, CutMode::Tail, measure), "…👍🏽");
  // Even the "…" is wider than 5, but it is still returned.
  EXPECT_EQ(fit_text_to_width("0123456789", 5, CutMode::Head, measure), "…");
}

}  // namespace
}  // namespace corvel
