// Stories of somebody who looks for a pane.
#include "corvel/terminal_view/jump_layer.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/settings/session_settings_file.h"
#include "corvel/terminal_view/testing/two_servers.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// The story plays the worker: a list that was asked for stays unanswered until tell() is called.
// asked() gives what has been asked since its last call, so each expectation covers only the steps
// before it.
struct JumpStory : ::testing::Test {
  void open() { desk.press("ctrl-shift-o", 'O'); }
  // Panes are numbered by their place: {"shell", "make"} become p1 and p2. The default number is
  // that of the first opening, and "u" is the brain whose pane is shown, so a story names either
  // only where it should differ.
  void tell(const std::vector<std::string>& titles, uint64_t request = 1, std::string error = {},
            std::string brain = "u") {
    std::vector<ProjectedRow> rows;
    for (const std::string& title : titles) {
      rows.push_back(
          {.instance_uuid = brain, .pane_id = fmt::format("p{}", rows.size() + 1), .title = title});
    }
    terminal.worker.session.send(
        {SessionEvent::JumpListChanged{std::move(rows), std::move(error), request}});
    desk.settle();
  }
  std::string asked() { return terminal.worker.asked(); }
  Terminal terminal;
  Desk& desk = terminal.desk;
};

TEST_F(JumpStory, APaneIsFoundByAPartOfItsName) {
  desk.press("ctrl-shift-щ", 'O');  // the Russian letter of the same key
  EXPECT_EQ(asked(), "<list 1>");
  EXPECT_THAT(desk.seen(), HasSubstr("Загрузка панелей…"));
  tell({"shell", "make all", "htop"});
  EXPECT_THAT(desk.seen(), HasSubstr("htop"));
  // "max" fits no title. Without the "x" it is "ma", which only "make all" has, so Enter below
  // goes to p2.
  for (const char* key : {"m", "a", "x"}) desk.press(key);
  EXPECT_THAT(desk.seen(), HasSubstr("Нет совпадений"));
  desk.press("backspace", platform::VK_BACK);
  EXPECT_THAT(desk.seen(), Not(HasSubstr("htop")));
  EXPECT_EQ(asked(), "") << "nothing of that is for the terminal";

  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(asked(), "<no list 1><activate p2>");
  // The same Enter, still held and then released, must not reach the terminal. The "l" after it is
  // kept until the chosen pane opens, and only then sent.
  desk.press("enter", platform::VK_RETURN, true);
  desk.release("enter", platform::VK_RETURN);
  desk.press("l");
  EXPECT_EQ(asked(), "");
  Pane next(terminal.worker, "p2", "% ");
  next.epoch = 2;
  next.open(1);
  desk.settle();
  EXPECT_EQ(asked(), "l");
}

TEST_F(JumpStory, KeysChooseAndNoShortcutWorksBehindTheList) {
  open();
  std::vector<std::string> titles;
  // The full stop keeps "pane 1." from being found in "pane 10.".
  for (int i = 1; i <= 30; ++i) titles.push_back(fmt::format("pane {}.", i));
  tell(titles);
  EXPECT_THAT(desk.seen(), HasSubstr("1 / 30"));
  // Eight rows fit here, so a page leads from the first pane to the ninth, and "pageup" leads
  // back.
  desk.press("pagedown", platform::VK_NEXT);
  EXPECT_THAT(desk.seen(), HasSubstr("9 / 30"));
  EXPECT_THAT(desk.seen(), HasSubstr("pane 9."));
  desk.press("down", platform::VK_DOWN);
  desk.press("up", platform::VK_UP);
  desk.press("pageup", platform::VK_PRIOR);
  EXPECT_THAT(desk.seen(), HasSubstr("1 / 30"));
  // The line break in the pasted text does no harm: the query still finds "pane 30.", and nothing
  // else.
  desk.platform->clipboard = vantor::ClipboardItem::from_text("pane\n30");
  desk.press("ctrl-м", 'V');
  EXPECT_THAT(desk.seen(), HasSubstr("1 / 1"));
  // Ctrl+Shift+O empties the query, which brings all thirty panes back. The others change nothing,
  // and none of them asks the worker for anything.
  for (const char* key : {"ctrl-tab", "ctrl-shift-n", "ctrl-shift-o", "ctrl-c", "tab"})
    desk.press(key);
  EXPECT_THAT(desk.seen(), HasSubstr("/ 30")) << "asked for once more, it begins anew";
  EXPECT_EQ(asked(), "<list 1>");

  desk.press("escape", platform::VK_ESCAPE);
  // The held Escape belongs to the press that closed the list and is swallowed. The Enter after it
  // is a new key, so the terminal gets it.
  desk.press("escape", platform::VK_ESCAPE, true);
  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(asked(), "<no list 1>\r");
}

TEST_F(JumpStory, TheListScrollsNoFurtherThanItHasTo) {
  open();
  std::vector<std::string> titles;
  for (int i = 1; i <= 30; ++i) titles.push_back(fmt::format("pane {}.", i));
  tell(titles);
  auto sees = [&](int pane) { return desk.seen().contains(fmt::format(" pane {}.", pane)); };
  // Eight steps down select pane 9, and the list moves by just one row, to panes 2 to 9. Seven
  // steps up reach pane 2, which is still in view, so nothing scrolls.
  for (int i = 0; i < 8; ++i) desk.press("down", platform::VK_DOWN);
  EXPECT_TRUE(!sees(1) && sees(2) && sees(9) && !sees(10));
  for (int i = 0; i < 7; ++i) desk.press("up", platform::VK_UP);
  EXPECT_TRUE(!sees(1) && sees(2) && sees(9)) << "the selected one is the first that is seen";
  for (int i = 0; i < 7; ++i) desk.press("down", platform::VK_DOWN);
  EXPECT_TRUE(sees(2) && sees(9));
  // Fewer rows fit now, and the list has to scroll again to keep the selected pane 9 in view.
  desk.system->resize({940, 300});
  EXPECT_TRUE(sees(9) && !sees(2) && !sees(10));
}

// "shell" is p1, the pane in front already. So nothing is activated, and the next key goes to the
// terminal without waiting.
TEST_F(JumpStory, ThePaneThatIsShownOnlyClosesTheList) {
  open();
  tell({"shell"});
  EXPECT_THAT(desk.seen(), HasSubstr("Сейчас"));
  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(asked(), "<list 1><no list 1>");
  desk.press("x");
  EXPECT_EQ(asked(), "x");
}

// "htop" is p3 when the button goes down. The list changes before it comes up, and the jump is
// still to p3.
TEST_F(JumpStory, AClickMeansThePaneThatWasSeen) {
  open();
  tell({"shell", "make", "htop"});
  vantor::Point place = desk.place_of("htop");
  desk.system->input(vantor::ButtonPress{.position = place});
  tell({"shell", "make", "less", "htop"});  // is p4 now, and another one stands in its place
  desk.system->input(vantor::ButtonRelease{.position = place});
  EXPECT_EQ(asked(), "<list 1><no list 1><activate p3>");
}

TEST_F(JumpStory, APressBesideThePanelClosesIt) {
  open();
  tell({"shell"});
  // The first press hits the panel's own title and leaves it open; the second one lands beside the
  // panel.
  desk.system->input(vantor::ButtonPress{.position = desk.place_of("Панели")});
  EXPECT_THAT(desk.seen(), HasSubstr("Панели"));
  desk.system->input(vantor::ButtonPress{.position = {60, 500}});
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Панели")));
  EXPECT_EQ(asked(), "<list 1><no list 1>");
}

TEST_F(JumpStory, AnInputMethodWorksInTheField) {
  open();
  tell({"東京", "shell"});
  desk.settle();
  vantor::TextInputHandler& input = *desk.system->input_handler;
  input.set_composition(std::nullopt, "tokyo", std::nullopt);
  EXPECT_THAT(desk.seen(), HasSubstr("tokyo"));
  std::optional<vantor::Bounds> caret = input.composition_bounds({0, 5});
  ASSERT_TRUE(caret);
  EXPECT_GT(caret->left(), desk.place_of("tokyo").x);
  // Enter, Escape and a press beside the panel would each close the list or jump. During a
  // composition they do neither. That both panes are still counted shows that "tokyo" isn't part
  // of the query yet, as it fits neither title.
  desk.press("enter", platform::VK_RETURN);
  desk.press("escape", platform::VK_ESCAPE);
  desk.system->input(vantor::ButtonPress{.position = {60, 500}});
  EXPECT_THAT(desk.seen(), HasSubstr("1 / 2")) << "the keys were the input method's";
  desk.type("東京");
  EXPECT_THAT(desk.seen(), HasSubstr("1 / 1"));
  EXPECT_EQ(asked(), "<list 1>");
}

TEST_F(JumpStory, AListThatCannotBeHadSaysWhy) {
  open();
  // The blanks around the error are cut off, and the pane that came with it isn't listed.
  tell({"shell"}, 1, "  the session is gone ");
  EXPECT_THAT(desk.seen(), HasSubstr("Ошибка загрузки панелей: the session is gone"));
  // An error of blanks alone counts as none, so here it is the foreign brain that is reported. The
  // same request may be answered again, and a good answer then replaces the message.
  tell({"shell"}, 1, " ", "another brain");
  EXPECT_THAT(desk.seen(), HasSubstr("Подключение изменилось. Откройте поиск заново."));
  tell({"shell"}, 1, " ");
  EXPECT_THAT(desk.seen(), HasSubstr("Сейчас"));

  // The answer to an earlier list comes late.
  desk.press("escape", platform::VK_ESCAPE);
  // This opening asks with number 2, so the answer numbered 1 is dropped and the list goes on
  // loading.
  open();
  tell({"shell"}, 1);
  EXPECT_THAT(desk.seen(), HasSubstr("Загрузка панелей…"));
}

TEST_F(JumpStory, FavouritesOfThisBrainComeFirst) {
  const std::string& folder = desk.folder.path();
  ASSERT_TRUE(update_session_favorites(folder, {"local", "u", "p3"}, Favorite::Add));
  // Also p2, but of another brain: it must not lift the p2 of this one. Enter then takes p3
  // without any step down.
  ASSERT_TRUE(update_session_favorites(folder, {"local", "other", "p2"}, Favorite::Add));
  // The window reads them again.
  desk.system->set_active(false);
  desk.system->set_active(true);
  open();
  tell({"shell", "make", "htop"});
  EXPECT_THAT(desk.seen(), HasSubstr("★"));
  desk.press("enter", platform::VK_RETURN);
  EXPECT_THAT(asked(), HasSubstr("<activate p3>"));
}

TEST_F(JumpStory, WhatIsTypedForTheListNeverReachesAPaneThatIsOnItsWay) {
  desk.press("ctrl-tab", platform::VK_TAB);
  open();
  for (const char* key : {"r", "m"}) desk.press(key);
  // There are no rows yet, so Enter chooses nothing and the letters stay in the query. The request
  // for the list waits as well, until the pane that was asked for before it has opened.
  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(asked(), "<jump 0>");
  Pane next(terminal.worker, "p2", "% ");
  next.epoch = 2;
  next.open(1);
  EXPECT_THAT(desk.seen(), HasSubstr("rm"));
  EXPECT_EQ(asked(), "<list 1>");
}

TEST_F(JumpStory, ANameThatWasTypedAheadIsFoundBeforeTheWorkerListsThePanes) {
  terminal.worker.tell(session("Проект[Сборка: make vim top]", "u"));
  desk.press("ctrl-tab", platform::VK_TAB);
  open();
  for (const char* key : {"t", "o", "p"}) desk.press(key);
  // No list has come, but the session's layout already names "top", so the choice is made now and
  // carried out once p2 is there. The "q" belongs to p3, and p2 must not get it.
  desk.press("enter", platform::VK_RETURN);
  desk.press("q");
  asked();
  Pane vim(terminal.worker, "p2", "~");
  vim.open(1);
  desk.settle();
  EXPECT_EQ(asked(), "<list 1><no list 1><activate p3>");
  Pane top(terminal.worker, "p3", "load");
  top.open(2);
  desk.settle();
  EXPECT_EQ(asked(), "q");
}

struct LateServer : OtherServer, PaletteStory {
  // OtherServer stands first among the bases and is therefore built before PaletteStory, whose
  // constructor takes the address of `work`.
  LateServer() : PaletteStory({{headless::LocalMux{"work"}, &work}}) {}
};

TEST_F(LateServer, ItsPanesComeIntoTheOpenList) {
  desk.press("ctrl-shift-o", 'O');
  EXPECT_EQ(asked(), "<list 1>");
  // A second server makes the worker's own list too narrow. The request is withdrawn unanswered,
  // and the list is filled from what the window knows of both.
  work.attach();
  work.tell(session("Работа[: mail | : irc]", "w"));
  EXPECT_THAT(desk.seen(), HasSubstr("mail"));
  EXPECT_EQ(asked(), "<no list 1>");
  desk.type("irc");
  enter();
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
}

TEST_F(JumpStory, EveryKeyWorksAfterTheConnectionWasLost) {
  open();
  tell({"shell"});
  terminal.worker.connected->connection->mark_lost("the brain was killed");
  // The message closes the list and takes the keys, but only after the user can have read it;
  // hence the second that passes before Enter.
  terminal.worker.events.send({WorkerEvent::Failed{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна"));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Панели")));
  desk.platform->fake_dispatcher->advance(std::chrono::seconds(1));
  desk.press("enter", platform::VK_RETURN);
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Связь потеряна"))) << "it is opened again";
}

}  // namespace
}  // namespace corvel
