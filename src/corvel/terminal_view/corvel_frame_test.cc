// Stories around the window's frame: its title panel and its status bar.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/settings/session_settings_file.h"
#include "corvel/terminal_view/testing/desk.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::Not;
using vantor::Point;

class FrameOfTheWindow : public ::testing::Test {
 protected:
  // A whole click as the system would send it. Settling afterwards lets the window finish its work
  // before a test looks.
  void click(Point place) {
    desk.system->input(vantor::PointerMove{.position = place});
    desk.system->input(vantor::ButtonPress{.position = place});
    desk.system->input(vantor::ButtonRelease{.position = place});
    desk.settle();
  }
  /// The chip with this text.
  void click(std::string_view text) {
    // Finds the first place with this text, then goes back to the start of its "text x,y" entry.
    // The click lands 3 to the right of that point and 3 above it: an entry at 40,700 is clicked
    // at 43,697. The text must be on the screen, and its beginning is enough.
    const std::string scene = desk.seen();
    const size_t line = scene.rfind("text ", scene.find(text));
    Point base;
    ASSERT_EQ(std::sscanf(scene.c_str() + line, "text %f,%f", &base.x, &base.y), 2) << scene;
    click(base + Point{3, -3});
  }
  bool sees(std::string_view text) { return desk.seen().find(text) != std::string::npos; }
  void tell_calls(PaneMeta calls) {
    worker.session.send({SessionEvent::SessionSnapshot{.meta = calls, .instance_uuid = "u"}});
    desk.settle();
  }

  Terminal terminal;
  // Both references point into the terminal, which must therefore be declared before them.
  Worker& worker = terminal.worker;
  Desk& desk = terminal.desk;
};

TEST_F(FrameOfTheWindow, TheTitlePanelHasTheKeysBeforeTheTerminal) {
  const std::string without = desk.seen();
  click({6, 300});
  EXPECT_NE(desk.seen(), without);
  desk.press("tab", platform::VK_TAB);
  EXPECT_TRUE(sees("Свернуть"));
  // The first Escape closes the panel. The second is a repeat of the same press, and must not
  // reach the program as an Escape of its own.
  desk.press("escape", platform::VK_ESCAPE);
  desk.press("escape", platform::VK_ESCAPE, true);  // still held
  EXPECT_EQ(worker.asked(), "");
  EXPECT_EQ(desk.seen(), without);

  click({6, 300});
  desk.press("tab", platform::VK_TAB);
  // The second Tab goes on from the button seen above to the one that maximizes, and Enter presses
  // it.
  desk.press("tab", platform::VK_TAB);
  desk.press("enter", platform::VK_RETURN);
  desk.settle();
  EXPECT_EQ(desk.system->window_bounds.kind, vantor::WindowBounds::Kind::Maximized);
  // With the panel open again, a key it has no use for closes it and still gets typed.
  click({6, 300});
  desk.press("x");
  EXPECT_EQ(worker.asked(), "x") << "any other key is the terminal's";
  EXPECT_EQ(desk.seen(), without);
}

TEST_F(FrameOfTheWindow, AMessageHasTheTitlePanelToo) {
  worker.session.send({SessionEvent::ShowError{"a failure"}});
  desk.settle();
  desk.platform->fake_dispatcher->advance(1s);
  click({6, 300});
  desk.press("tab", platform::VK_TAB);
  EXPECT_TRUE(sees("Свернуть"));
  // This Escape is used up by the panel, so the message stays. Only a second press, after the
  // release, closes the message.
  desk.press("escape", platform::VK_ESCAPE);
  desk.release("escape", platform::VK_ESCAPE);
  EXPECT_TRUE(sees("a failure"));
  desk.press("escape", platform::VK_ESCAPE);
  EXPECT_FALSE(sees("a failure"));
}

TEST_F(FrameOfTheWindow, APaneThatIsOnItsWayArrivesBehindThePanel) {
  desk.press("ctrl-tab", platform::VK_TAB);
  // The switch is still under way, so this letter has to wait for the pane that comes.
  desk.press("a");
  click({6, 300});
  desk.press("tab", platform::VK_TAB);
  Pane next(worker, "p2", "% ");
  next.epoch = 2;
  // Answers the choice that Ctrl+Tab began. The waiting letter then goes out after the jump,
  // although the panel was opened in between.
  next.open(1);
  EXPECT_TRUE(sees("%"));
  EXPECT_EQ(worker.asked(), "<jump 0>a");
}

TEST_F(FrameOfTheWindow, TheStatusBarTellsWhereOneIs) {
  // Opens the same pane once more, with its own epoch, glass and wake, but now with a row that has
  // labels for the status bar to show.
  worker.session.send({SessionEvent::TerminalOpened{{},
                                                    ProjectedRow{.instance_uuid = "u",
                                                                 .pane_id = "p1",
                                                                 .space_label = "Проект",
                                                                 .tab_label = "Сборка",
                                                                 .title = "make",
                                                                 .directory = "/home/user/src"},
                                                    terminal.pane.epoch,
                                                    terminal.pane.glass,
                                                    terminal.pane.wake,
                                                    worker.connected}});
  for (const char* text :
       {"Локально", "Проект", "Сборка", "make", "/home/user/src", "129×27", "Тема: Авто"})
    EXPECT_TRUE(sees(text)) << text;

  desk.press("ctrl-=", platform::VK_OEM_PLUS);
  EXPECT_TRUE(sees("Масштаб 107 %"));
  // A click on the zoom chip resets the size, and at the usual size there is no such chip.
  click("Масштаб 107 %");
  EXPECT_FALSE(sees("Масштаб"));
  // Three clicks go once round the themes, from automatic back to automatic, which leaves no
  // preference set.
  for (const char* theme : {"Тема: Чёрное", "Тема: Белое", "Тема: Авто"}) {
    click("Тема: ");
    EXPECT_TRUE(sees(theme));
  }
  EXPECT_EQ(desk.system->appearance_preference, std::nullopt);
  // A size such as <129x27> passes, while a typed "=" or a <jump 1> has characters outside this
  // set.
  EXPECT_EQ(worker.asked().find_first_not_of("<>0123456789x"), std::string::npos) << "only sizes";
}

TEST_F(FrameOfTheWindow, TheStatusBarLeadsBackFromTheHistory) {
  // The window has 27 rows, so 60 lines leave enough history to scroll back by 6.
  for (int i = 0; i < 60; ++i) terminal.pane.print("line\r\n");
  desk.settle();
  desk.system->input(vantor::WheelScroll{.position = {100, 100},
                                         .delta = {vantor::ScrollDelta::Unit::Lines, {0, 6}}});
  EXPECT_TRUE(sees("6 строк"));
  // The view holds its lines while the end moves on by one, so the distance grows from 6 to 7.
  terminal.pane.print("one more\r\n");
  desk.settle();
  desk.platform->fake_dispatcher->advance(1s);
  EXPECT_TRUE(sees("7 строк")) << "though the same lines are seen";
  click("7 строк");
  EXPECT_FALSE(sees("строк"));
  EXPECT_TRUE(sees("one more"));
}

TEST_F(FrameOfTheWindow, CallsForTheUserAreSeenAndAnswered) {
  tell_calls({.waiting = 2, .waiting_new = 1});
  EXPECT_TRUE(sees("NEEDS YOU 2 · 1 новый"));
  click("NEEDS YOU");
  // With a new call among those waiting the chip asks for 3. Further down, where none is new, it
  // asks for 2.
  EXPECT_EQ(worker.asked(), "<jump 3>");
  // The worker's answers carry the number of the request they belong to: 1 for the click, 2 for
  // the shortcut below.
  worker.session.send({SessionEvent::FocusWaitingPane{1}});
  EXPECT_TRUE(sees("Панель больше не ждёт ответа"));
  desk.platform->fake_dispatcher->advance(1s);
  tell_calls({.waiting = 2});
  desk.press("ctrl-shift-n", 'N');
  worker.session.send({SessionEvent::FocusNextWaiting{2}});
  EXPECT_TRUE(sees("Других ожидающих панелей нет"));
  // The first notice would now be 2.5 seconds old and the second is 1.5, so the timer of the first
  // must not take the second away.
  desk.platform->fake_dispatcher->advance(1500ms);
  EXPECT_TRUE(sees("Других ожидающих панелей нет")) << "only the notice before was old enough";
  desk.platform->fake_dispatcher->advance(500ms);
  // Empties the record, so that the check below sees the click alone.
  worker.asked();
  click("NEEDS YOU 2");
  EXPECT_EQ(worker.asked(), "<jump 2>");
  worker.session.send({SessionEvent::FocusNextWaiting{99}});
  EXPECT_FALSE(sees("Других")) << "nobody asked that";
}

TEST_F(FrameOfTheWindow, ACallBehindTheTitlePanelIsNotSeenYet) {
  click({6, 300});
  // The pane calls while the panel covers it. Reporting it as seen has to wait until Escape
  // uncovers the terminal, and the report then carries the stamp of that call, 7.
  worker.session.send({SessionEvent::PaneMetaChanged{{.stamp = 7}, {1, {"local", "u", "p1"}}}});
  desk.settle();
  EXPECT_EQ(worker.asked(), "");
  desk.press("escape", platform::VK_ESCAPE);
  desk.settle();
  EXPECT_EQ(worker.asked(), "<seen 7>");
}

TEST_F(FrameOfTheWindow, FavouritesOfOthersArrive) {
  auto corvel = [&](auto ask) {
    return desk.app->update_root<Corvel>(desk.system->id, ask).value();
  };
  // Writes to the settings on disk, past the window, as another client would.
  ASSERT_TRUE(update_session_favorites(desk.folder.path(), {"local", "u", "p1"}, Favorite::Add));
  // The settings are read again only when the window becomes active, so it has to lose that state
  // first.
  desk.system->set_active(false);
  desk.system->set_active(true);
  EXPECT_EQ(
      corvel([](Corvel& self, auto&, auto&) { return self.session_settings().favorites.size(); }),
      1u);
}

}  // namespace
}  // namespace corvel
