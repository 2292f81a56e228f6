/*
 * Drives OpenPage without a window: each test shows a page or message, sends keys, clicks and
 * typed text, and checks the focus, texts and requests that come back. Controls are compared as
 * short strings from name, so a failure reads as a place on the page. search_page makes the list
 * of found profiles that two of the tests start from. Nothing is run, since OpenPage only hands
 * requests back.
 */
#include "corvel/server_pages/view/open_page.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvel {
namespace {

using ::testing::ElementsAre;
using Request = AdminRequest;

vantor::KeyPress key(std::string_view name) {
  return {.keystroke = vantor::Keystroke::parse(name).value()};
}

/// "choice 1", or "" where nothing is pressed.
std::string name(const std::optional<PageControl>& control) {
  // Indexed by the value of PageControl::Kind, so the names must stay in the order of that enum.
  static constexpr const char* names[] = {"tab", "details", "field", "choice", "use", "back"};
  if (!control) return "";
  return std::string(names[control->kind]) + " " + std::to_string(control->index);
}

// Choice 0 is the search itself, and choices 1 and 2 are the profiles "a" and "b". The given text
// counts as the one they were found for.
OpenPage search_page(std::string text) {
  ManagePage page("Профили SSH · 2");
  page.prompt = "Имя, логин или адрес";
  page.actions.push_back({"Найти", {Request::FindProfiles{text}}});
  page.actions.push_back({"a", {Request::CheckKey{.alias = "a"}}});
  page.actions.push_back({"b", {Request::CheckKey{.alias = "b"}}});
  OpenPage open;
  open.show(std::move(page));
  return open;
}

TEST(OpenPage, KeysGoThroughAllThatCanBePressed) {
  ManagePage page("t");
  page.extras.row_actions = {{.label = "Обзор"}, {.label = "Служба", .disabled = true}};
  page.extras.featured = PageDetails{.label = "Детали"};
  page.extras.fields = {{.label = "a", .value = "x"}, {.label = "b", .keep_empty = true}};
  page.actions = {{"go", {Request::OpenSshForm()}}};
  OpenPage open;
  open.show(std::move(page));
  std::vector<std::string> way;
  // Seven steps are one full round: Back, two tabs, the details, two fields and one action. The
  // last Tab wraps around to Back again.
  for (int i = 0; i < 7; ++i) {
    way.push_back(name(open.focused()));
    EXPECT_TRUE(open.press_key(key("tab")).is_used);
  }
  EXPECT_THAT(
      way, ElementsAre("back 0", "tab 0", "tab 1", "details 0", "field 0", "field 1", "choice 0"));
  EXPECT_EQ(open.focused(), PageControl{});
  open.press_key(key("shift-tab"));
  EXPECT_EQ(name(open.focused()), "choice 0");

  EXPECT_EQ(open.entry(0).text(), "x");
  EXPECT_TRUE(open.entry(1).is_secret);
  EXPECT_TRUE(open.press({PageControl::Tab, 0}));
  // A disabled tab still takes its turn in the focus order, as "tab 1" above shows, but pressing
  // it gives no request.
  EXPECT_FALSE(open.press({PageControl::Tab, 1})) << "it is open already";
  EXPECT_FALSE(open.press({PageControl::Choice, 9}));
}

TEST(OpenPage, EnterInAFieldLeadsOnToWhatTheFieldIsFor) {
  OpenPage search = search_page("");
  search.edit(0)->insert("build");
  // Marked text blocks Enter until it is cleared below, though "build" is in the field already.
  search.edit(0)->set_marked("x");
  EXPECT_EQ(name(search.press_key(key("enter")).pressed), "") << "the input method has it";
  search.edit(0)->set_marked("");
  auto pressed = search.press_key(key("enter")).pressed;
  ASSERT_EQ(name(pressed), "choice 0");
  auto request = search.press(*pressed);
  EXPECT_EQ(*searched_text(*request), "build");

  ManagePage form("Новый владелец");
  form.prompt = "Имя";
  // This task is neither a search nor a CheckEntry, so the first Enter only moves the focus to the
  // button, and the second one presses it.
  form.actions = {{"Создать", {Request::RunTask{"task", ""}}}};
  OpenPage open;
  open.show(std::move(form));
  open.focus({PageControl::Field});
  open.edit(0)->insert("deck");
  EXPECT_EQ(name(open.press_key(key("enter")).pressed), "") << "only an action of its own does it";
  EXPECT_EQ(name(open.focused()), "choice 0");
  request = open.press(*open.press_key(key("enter")).pressed);
  EXPECT_EQ(std::get<Request::RunTask>(request->what).input, "deck");
}

TEST(OpenPage, AProfileIsLookedAtBeforeItIsUsed) {
  OpenPage open = search_page("b");
  EXPECT_EQ(open.entry(0).text(), "b");
  EXPECT_TRUE(open.is_in_field());
  EXPECT_FALSE(open.click({PageControl::Choice, 2})) << "a click only chooses it";
  EXPECT_EQ(open.focused_choice(), 2u);
  // Choice 2 has the focus, so using profile 1 is refused even though it is in the same list.
  EXPECT_FALSE(open.press({PageControl::UseProfile, 1}));
  auto request = open.press({PageControl::UseProfile, 2});
  ASSERT_TRUE(request);
  EXPECT_EQ(std::get<Request::CheckKey>(request->what).alias, "b");

  open.edit(0)->insert("x");  // the list is no longer the one that is asked for
  EXPECT_EQ(open.focused_choice(), std::nullopt);
  // Pressing the outdated profile gives the search of choice 0 with the new text, not a request
  // for "b".
  request = open.press({PageControl::Choice, 2});
  ASSERT_TRUE(request);
  EXPECT_EQ(*searched_text(*request), "bx");
}

TEST(OpenPage, WhoIsOnAPageThatChangesLosesNothing) {
  ManagePage page("Настройки");
  page.extras.fields = {{.label = "a", .value = "1"}, {.label = "b", .value = "2"}};
  page.actions = {{"one", {Request::OpenSshForm()}}, {"two", {Request::OpenSshForm()}}};
  OpenPage open;
  // Shown as a copy, so that the test can change its own page and hand it over again.
  open.show(page);
  open.edit(0)->insert("x");
  open.edit(1)->insert("y");
  open.focus({PageControl::Choice, 1});
  const uint64_t serial = open.serial();

  // Only the second field gets another value, so only its typed "y" is lost. The new action moves
  // "two" from place 1 to 2, and the focus goes with it.
  page.extras.fields[1].value = "3";
  page.actions.insert(page.actions.begin(), {"new", {Request::OpenSshForm()}});
  open.renew(page);
  EXPECT_NE(open.serial(), serial) << "a click on the first action was for another one";
  EXPECT_EQ(open.entry(0).text(), "1x");
  EXPECT_EQ(open.entry(1).text(), "3") << "that is another value now";
  EXPECT_EQ(name(open.focused()), "choice 2");

  EXPECT_THAT(open.take_typed(), ElementsAre("1x", "3"));
  // The same page again, but take_typed has stored "1x" as the first value, so "1" now counts as a
  // change.
  open.renew(page);
  EXPECT_EQ(open.entry(0).text(), "1") << "its maker has heard of the other, and wants this";

  // Only "new" is left. The label "two" isn't found, so the focus falls back to the last action,
  // which is 0.
  page.actions.resize(1);
  open.renew(page);
  EXPECT_EQ(name(open.focused()), "choice 0");
}

TEST(OpenPage, OptionsStandSideBySide) {
  ManagePage page("Срок");
  auto add = [&](ActionLook look) {
    page.actions.push_back({"x", {Request::OpenSshForm()}, look});
  };
  for (ActionLook look :
       {ActionLook::Option, ActionLook::Option, ActionLook::Primary, ActionLook::Option})
    add(look);
  OpenPage open;
  open.show(page);
  std::vector<size_t> counts;
  for (const PageRow& row : open.rows()) counts.push_back(row.count);
  // The first 1 is the card. The two options share a row, and the last option has its own because
  // the primary action stands between them.
  EXPECT_THAT(counts, ElementsAre(1, 2, 1, 1));
  // Choice 1 is the second option in the row right below the card. Choice 3 is found in row 3,
  // since the shared row takes up two actions.
  open.focus({PageControl::Choice, 1});
  EXPECT_EQ(open.focused_row(), 1u);
  open.focus({PageControl::Choice, 3});
  EXPECT_EQ(open.focused_row(), 3u);
}

TEST(OpenPage, OnAMessageTheArrowsScroll) {
  OpenPage open;
  open.show(OpenPage::Message{"Ошибка"});
  // The key counts as used because it is one that scrolls, whether or not there is anything to
  // scroll.
  EXPECT_TRUE(open.press_key(key("down")).is_used);
  // A message has no control but Back, so pressing the focused one leaves, just like Escape. With
  // Ctrl the key is left to others.
  EXPECT_EQ(name(open.press_key(key("space")).pressed), "back 0");
  EXPECT_EQ(name(open.press_key(key("escape")).pressed), "back 0");
  EXPECT_FALSE(open.press_key(key("ctrl-escape")).is_used);
}

}  // namespace
}  // namespace corvel
