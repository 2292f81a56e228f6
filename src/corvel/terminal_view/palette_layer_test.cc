// Stories of somebody who opens the session palette from a terminal.
#include "corvel/terminal_view/palette_layer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "corvel/settings/session_settings_file.h"
#include "corvel/terminal_view/testing/two_servers.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

TEST_F(PaletteStory, EscapeLeadsBackToTheTerminalAsItWas) {
  open();
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
  EXPECT_THAT(desk.seen(), HasSubstr("Игры"));
  EXPECT_EQ(desk.system->title, "Настройки · Локально — ondrel Corvel");
  // The terminal goes on taking output while it is hidden. That the text appears after Escape
  // shows that it was kept and merely not drawn.
  terminal.pane.print("behind the palette");
  desk.press("x");
  EXPECT_THAT(desk.seen(), Not(HasSubstr("behind the palette")));
  EXPECT_EQ(asked(), "") << "typed into the filter";
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("behind the palette"));
  EXPECT_EQ(desk.system->title, "Локально · shell p1 — ondrel-corvel");
  // With the palette gone, the same kind of key that went into the filter before reaches the
  // shell.
  desk.press("l");
  EXPECT_EQ(asked(), "l");
}

// The title belongs to the page that is open. Two ways of leaving the page are tried: a click on
// another page, and a click back to the terminal after its connection was lost.
TEST_F(PaletteStory, TheSettingsOfHeadlessServersTakeTheirTitleAway) {
  desk.servers = {{headless::LocalMux{}, nullptr}};
  open();
  desk.click(desk.place_of("Headless"));
  desk.settle();
  EXPECT_EQ(desk.system->title, "Настройки · Headless — ondrel Corvel");
  desk.click(desk.place_of("Сессии"));
  desk.settle();
  EXPECT_EQ(desk.system->title, "Настройки · Локально — ondrel Corvel");

  desk.click(desk.place_of("Headless"));
  // The connection is marked lost before the event is sent, so the window finds it gone when it
  // hears of the failure. Other stories here keep the same order.
  terminal.worker.connected->connection->mark_lost("the brain was killed");
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  desk.settle();
  desk.click(desk.place_of("В терминал"));
  desk.settle();
  // No terminal and no page is left to name, so the title is the bare name of the program.
  EXPECT_EQ(desk.system->title, "ondrel-corvel");
}

// Each line is settled by itself. Five lines in one go could share a single frame, and a needless
// drawing would be harder to notice.
TEST_F(PaletteStory, WhatTheTerminalPrintsBehindItDrawsNoFrame) {
  open();
  const int before = desk.system->frames_drawn;
  for (int i = 0; i < 5; ++i) {
    terminal.pane.print("line\r\n");
    desk.settle();
  }
  EXPECT_EQ(desk.system->frames_drawn, before);
}

TEST_F(PaletteStory, TheTerminalBehindItHasTheSizeOfTheWindow) {
  open();
  // asked() hands out what the worker was asked since the last call. Emptying it here leaves only
  // the new size for the check below.
  asked();
  desk.system->resize({700, 400});
  EXPECT_THAT(asked(), ::testing::MatchesRegex("<[0-9]+x[0-9]+>"));
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
}

// "Плавно" stands only on the appearance page, so it serves as the mark of that page. The page
// outlives Escape, but a lost connection makes the next opening start with the sessions.
TEST_F(PaletteStory, OpensWithThePageThatWasShownLast) {
  open();
  desk.click(desk.place_of("Оформление"));
  EXPECT_THAT(desk.seen(), HasSubstr("Плавно"));
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("$"));
  open();
  EXPECT_THAT(desk.seen(), HasSubstr("Плавно"));
  // The status bar goes on working.
  desk.click(desk.place_of("Тема: Авто"));
  // The palette stays open while the theme changes, and the new tone shows at once.
  EXPECT_THAT(desk.seen(), HasSubstr("Тема: Чёрное"));
  desk.click(desk.place_of("Локально"));
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
  desk.click(desk.place_of("Оформление"));
  // Escape leaves the appearance page as the last one, so the final check can tell that the
  // failure, and not chance, leads to the sessions.
  escape();
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"the server is gone"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Сессии · Ctrl+,"));
  open();
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Плавно"))) << "the sessions, as the message has it";
}

// Between the choice and the pane's arrival the palette is open but out of sight, and what is
// typed is held for the chosen pane.
TEST_F(PaletteStory, ItMakesWayForWhatWasChosenAndIsBackIfThatDoesNotCome) {
  open();
  desk.type("vim");
  enter();
  EXPECT_EQ(asked(), "<activate p2>");
  EXPECT_THAT(desk.seen(), Not(HasSubstr("$"))) << "the old terminal doesn't flash up";
  desk.type("ls");
  // Nobody has chosen this one.
  Pane other(terminal.worker, "p3", "other");
  other.open();
  EXPECT_THAT(desk.seen(), Not(HasSubstr("other")));
  // The chosen pane fails after "ls" was typed for it, so the palette comes back and the message
  // adds that the last input may not have arrived.
  terminal.worker.session.send({SessionEvent::PaneFailed{"The pane is gone", 1}});
  EXPECT_THAT(desk.seen(), HasSubstr("The pane is gone. Последний ввод мог не дойти."));
  desk.type("x");
  EXPECT_THAT(desk.seen(), HasSubstr("Проект")) << "nothing is looked for before a pause";
  // Until a pause, keys count as meant for the terminal that didn't come. Only then is Escape
  // taken as an answer to the palette.
  pause();
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("$"));
}

// The new session no longer has "vim", so the filter that found it would now leave an empty list.
// The palette has to drop the filter when it returns.
TEST_F(PaletteStory, ItIsBackWithAllRowsWhereWhatWasChosenHasJustEnded) {
  open();
  desk.type("vim");
  enter();
  terminal.worker.tell(session("Проект[: make]", "u"));
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
}

TEST_F(PaletteStory, AQuestionCanBeAnsweredAtOnce) {
  open();
  asked();
  desk.click(desk.place_of("⋯"));
  desk.click(desk.place_of("Закрыть…"));
  auto command = terminal.worker.commands.try_recv();
  // The answer below must carry the source and stamp of this request. With others the palette
  // couldn't match it to the form that waits.
  ASSERT_TRUE(command);
  const auto& preview = std::get<FarCommand::Manage>(command->what).request;
  const ClosePlan plan{.target = {"u", "s1", {}}, .space_label = "Проект", .removes_space = true};
  terminal.worker.session.send(
      {SessionEvent::TreeFormDone{preview.source, {ManageOutcome::Planned{plan}}, preview.stamp}});
  EXPECT_THAT(desk.seen(), HasSubstr("Завершить Space"));
  desk.click(desk.place_of("Отмена"));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Отмена")));
}

// A new tab is asked for and a line typed for it, but then the palette is opened again. That gives
// up the wait: the old pane is asked for again, the user is told of the lost line, and the tab
// that comes late neither covers the palette nor gets the line.
TEST_F(PaletteStory, WhoeverOpensItAnewNoLongerWaitsForANewTerminal) {
  open();
  desk.press("tab", platform::VK_TAB);
  // Together with the press above these are four steps of the focus, which end on the button for a
  // new tab.
  for (int i = 0; i < 3; ++i) desk.press("tab", platform::VK_TAB);
  enter();
  EXPECT_EQ(asked(), "<manage 1>") << "a tab";
  desk.type("ls");
  open();
  EXPECT_EQ(asked(), "<activate p1>") << "its worker may be elsewhere";
  EXPECT_THAT(desk.seen(), HasSubstr("Последний ввод мог не дойти.")) << "there was a line for it";
  // This goes into the filter, as the palette is in front again, and it must still be there once
  // the late pane has arrived.
  desk.type("vim");
  Pane fresh(terminal.worker, "p9", "new$ ");
  fresh.open();
  EXPECT_THAT(desk.seen(), HasSubstr("vim"));
  EXPECT_THAT(asked(), Not(HasSubstr("ls")));
}

TEST_F(PaletteStory, ANewSessionOpensAndWhatIsTypedGoesThere) {
  open();
  desk.type("нов");
  // Three letters, three backspaces: the filter is empty again, so the list has its last rows
  // back.
  for (int i = 0; i < 3; ++i) desk.press("backspace", platform::VK_BACK);
  desk.press("pagedown", platform::VK_NEXT);
  // Page down goes to the last entry, which detaches, and one step up is the entry for a new
  // session.
  desk.press("up", platform::VK_UP);
  enter();
  ASSERT_EQ(asked(), "<new>") << desk.seen();
  Pane fresh(terminal.worker, "p9", "fresh $");
  fresh.epoch = 2;
  fresh.open();
  EXPECT_THAT(desk.seen(), HasSubstr("fresh $"));
  asked();
  desk.press("l");
  EXPECT_EQ(asked(), "l");
}

// The second worker stands for the server as it is found again after detaching. Its session fills
// the list without the palette being opened anew.
TEST_F(PaletteStory, AfterDetachingTheListIsThereAtOnce) {
  Worker again;
  desk.servers = {{headless::LocalMux{}, &again}};
  open();
  desk.press("pagedown", platform::VK_NEXT);
  enter();
  ASSERT_EQ(asked(), "<detach>") << desk.seen();
  again.attach();
  again.tell(session("Проект[Сборка: make vim] Игры[: bash]", "u"));
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
  escape();
  // The old terminal was given up on purpose, so Escape finds none to return to and the window
  // asks for a choice.
  EXPECT_THAT(desk.seen(), HasSubstr("Нет активной сессии. Выберите панель."));
}

// A line waits for a pane that was asked for with Ctrl+Tab. Opening the palette loses nothing yet,
// as the pane may still come. Detaching ends that hope, and the user is told.
TEST_F(PaletteStory, DetachingTellsOfWhatWasTypedForATerminalOnItsWay) {
  Worker again;
  desk.servers = {{headless::LocalMux{}, &again}};
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.type("make");
  enter();
  pause();
  open();
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Последний ввод мог не дойти")));
  desk.press("pagedown", platform::VK_NEXT);
  enter();
  EXPECT_THAT(asked(), HasSubstr("<detach>"));
  again.attach();
  again.tell(session("Проект[Сборка: make vim] Игры[: bash]", "u"));
  EXPECT_THAT(desk.seen(), HasSubstr("Последний ввод мог не дойти"));
  // The line was meant for a pane of the old connection and must not run in whatever the new one
  // shows.
  EXPECT_THAT(again.asked(), Not(HasSubstr("make")));
}

// As with detaching, a new session gives up the pane that was on its way. The notice appears at
// once, and the new shell gets none of the old line.
TEST_F(PaletteStory, ANewSessionTellsOfWhatWasTypedForATerminalOnItsWay) {
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.type("make");
  enter();
  pause();
  open();
  EXPECT_EQ(asked(), "<jump 0>");
  desk.press("pagedown", platform::VK_NEXT);
  desk.press("up", platform::VK_UP);
  enter();
  EXPECT_EQ(asked(), "<new>");
  EXPECT_THAT(desk.seen(), HasSubstr("Последний ввод мог не дойти"));
  Pane fresh(terminal.worker, "p9", "fresh $");
  fresh.epoch = 2;
  fresh.open();
  EXPECT_THAT(desk.seen(), HasSubstr("fresh $"));
  EXPECT_THAT(asked(), Not(HasSubstr("make")));
}

TEST_F(PaletteStory, AfterTheEndOfAShellEscapeLeadsToTheNextOne) {
  desk.type("exit");
  enter();
  auto now = session("Проект[Сборка: make2 vim] Игры[: bash]", "u");
  auto ended = std::make_shared<ProjectedSession>(*now);
  // The ended shell leaves the list as well, so the next pane is another one and not p1 again.
  std::erase_if(ended->rows, [](const ProjectedRow& row) { return row.pane_id == "p1"; });
  terminal.pane.end(ended);
  EXPECT_THAT(desk.seen(), HasSubstr("Session detached: exited"));
  asked();
  // Right after typing, Escape is taken as part of what was meant for the shell. It neither leads
  // on nor asks the server for anything until a pause has passed.
  escape();
  EXPECT_EQ(asked(), "") << "it belongs to what was typed before";
  pause();
  escape();
  EXPECT_EQ(asked(), "<activate p2>");
  EXPECT_THAT(desk.seen(), Not(HasSubstr("$"))) << "nobody takes the old prompt for the new one";
  Pane next(terminal.worker, "p2", "next $ ");
  next.epoch = 2;
  next.open(1);
  EXPECT_THAT(desk.seen(), HasSubstr("next $"));
}

// Panes are numbered through both spaces: A has p1 and p2, B has p3, p4 and p5. So "3" can only be
// p5, but "2" fits p2 as well as p4, and the space of the terminal shown last decides.
TEST_F(TwoServers, ANumberLeadsToTheTerminalInTheSameSpaceAlsoAfterTheEndOfAShell) {
  terminal.worker.tell(session("A[1: 1 | 2: 2] B[1: 1 | 2: 2 | 3: 3]", "u"));
  open();
  desk.type("3");
  enter();
  EXPECT_EQ(asked(), "<activate p5>");
  Pane shown(terminal.worker, "p5", "3 $");
  shown.epoch = 2;
  // The pane stands in space B, which makes p4 the nearer "2" below.
  shown.space = "s2";
  shown.open(1);
  EXPECT_THAT(desk.seen(), HasSubstr("3 $"));
  asked();
  desk.press("ctrl-shift-o", 'O');
  desk.type("2");
  enter();
  EXPECT_EQ(asked(), "<activate p4>");
  terminal.worker.session.send({SessionEvent::PaneFailed{"It is gone", 2}});
  desk.settle();

  // The shown terminal ends and leaves the list, yet its space is still known: "2" means p4 again
  // and not p2.
  shown.end(session("A[1: 1 | 2: 2] B[1: 1 | 2: 2]", "u"));
  pause();
  desk.type("2");
  enter();
  EXPECT_EQ(asked(), "<activate p4>");
}

// After detaching there is no terminal behind the palette. Escape from the appearance page then
// goes back to the sessions and doesn't close the palette.
TEST_F(PaletteStory, WithoutATerminalEscapeLeadsFromTheSettingsToTheSessions) {
  Worker again;
  desk.servers = {{headless::LocalMux{}, &again}};
  open();
  desk.press("pagedown", platform::VK_NEXT);
  enter();
  again.attach();
  again.tell(session("Проект[Сборка: make vim] Игры[: bash]", "u"));
  desk.settle();
  desk.click(desk.place_of("Оформление"));
  EXPECT_THAT(desk.seen(), HasSubstr("Плавно"));
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("Игры"));
}

TEST_F(PaletteStory, AConnectionThatBreaksIsToldOfThereAndEscapeStillLeadsBack) {
  // The null worker stands for a server that can't be reached, so the new attempt after the loss
  // ends with "Не запущен", which means not running.
  desk.servers = {{headless::LocalMux{}, nullptr}};
  open();
  desk.type("vim");
  enter();
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Не запущен")) << "it was looked for again";
  pause();
  escape();
  // The window tries to go back to the terminal, but its brain has gone.
  EXPECT_THAT(told_to_servers(desk), HasSubstr("Не удалось восстановить прежний терминал"));
}

// The form belongs to the palette and not to the connection, so it survives the change of worker
// together with what was typed.
TEST_F(PaletteStory, ABrainThatIsBackAtOnceGoesOnWithTheOpenForm) {
  Worker again;
  desk.servers = {{headless::LocalMux{}, &again}};
  open();
  desk.press("tab", platform::VK_TAB);
  enter();
  desk.type("Проект");
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна"));
  again.attach();
  // The new session has no space called "Проект". Where the name is still seen below, it comes
  // from the open form.
  again.tell(session("Игры[: bash]", "u"));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Связь потеряна")));
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
  enter();
  desk.settle();
  // The new worker is first told the window's size and then gets the form's request, which the old
  // one never received.
  EXPECT_EQ(again.asked(), "<129x27><manage 0>");
}

// The first attempt to reconnect finds no server, and the list doesn't go on trying by itself. The
// user's Enter starts the next attempt.
TEST_F(PaletteStory, AListThatIsAwayIsConnectedByWhoeverUsesIt) {
  Worker again;
  desk.servers = {{headless::LocalMux{}, nullptr}};
  open();
  desk.press("tab", platform::VK_TAB);
  enter();
  desk.type("Имя");
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Не запущен"));
  desk.servers[0].second = &again;
  // This Enter only connects, and the form stays with its text. The second one, after the list has
  // arrived, sends the request.
  enter();
  EXPECT_THAT(desk.seen(), HasSubstr("Имя")) << "it isn't on its way yet";
  again.attach();
  again.tell(session("Игры[: bash]", "u"));
  desk.settle();
  enter();
  desk.settle();
  EXPECT_EQ(again.asked(), "<129x27><manage 0>");
}

// Here the page's name is pressed and no form is open. That counts as using the list just the same
// and starts a new attempt.
TEST_F(PaletteStory, APressOnItsNameConnectsTheListToo) {
  Worker again;
  desk.servers = {{headless::LocalMux{}, nullptr}};
  open();
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"Связь потеряна"}});
  desk.settle();
  desk.servers[0].second = &again;
  desk.click(desk.place_of("Сессии"));
  again.attach();
  again.tell(session("Игры[: bash]", "u"));
  EXPECT_THAT(desk.seen(), HasSubstr("Игры"));
}

TEST_F(PaletteStory, FavouritesOfOtherClientsAreSeenAtOnce) {
  open();
  const std::string before = desk.seen();
  // Writes the file directly, as another client would. The palette reads it again when the window
  // becomes active, which the two calls below bring about.
  ASSERT_TRUE(update_session_favorites(desk.folder.path(), {"local", "u", "p3"}, Favorite::Add));
  desk.system->set_active(false);
  desk.system->set_active(true);
  const std::string after = desk.seen();
  // The favourite moves its space to the front, so the order of the two names in the drawn text is
  // what has to change.
  EXPECT_LT(after.find("Игры"), after.find("Проект")) << after;
  EXPECT_GT(before.find("Игры"), before.find("Проект"));
}

TEST_F(PaletteStory, AStarIsKeptOrTheUserReadsWhyNot) {
  auto kept = [&] { return read_session_settings(desk.folder.path())->favorites.size(); };
  const std::string lock = desk.folder / "session-settings.lock";
  open();
  desk.click(desk.place_of("Развернуть всё"));
  // A folder in the place of the lock file makes the locking fail, so the star can't be saved.
  // Once it is removed, the same click works.
  std::filesystem::create_directory(lock);
  desk.click(desk.place_of("☆"));
  EXPECT_THAT(desk.seen(), HasSubstr("Не удалось сохранить настройки сессий"));
  std::filesystem::remove(lock);

  desk.click(desk.place_of("☆"));
  EXPECT_THAT(desk.seen(), HasSubstr("★"));
  EXPECT_EQ(kept(), 1u);
  desk.click(desk.place_of("★"));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("★")));
  // The file is checked besides the screen, since a star could vanish from view and still be
  // saved.
  EXPECT_EQ(kept(), 0u);
}

// The window starts with a remembered terminal, and an error appears before the terminal was ever
// in view. The palette opened from there must still know the way back to it.
TEST(PaletteAtTheStart, OpensBeforeTheRestoredTerminalWasSeen) {
  Worker worker;
  Desk desk(RememberedTerminal{worker.binding(), worker.start()});
  worker.attach();
  Pane pane(worker, "p1", "restored $");
  pane.open();
  worker.session.send({SessionEvent::ShowError{"Something was lost"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Something was lost"));
  desk.press("ctrl-,", 0xBC);
  worker.tell(session("Проект[: make]", "u"));
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
  // Lets the time for a pause go by, so that Escape counts as a new decision.
  desk.platform->fake_dispatcher->advance(std::chrono::seconds(1));
  desk.press("escape", platform::VK_ESCAPE);
  EXPECT_THAT(desk.seen(), HasSubstr("restored $"));
  EXPECT_THAT(desk.seen(), HasSubstr("restored $")) << "it is still there once it was painted";
}

TEST(PaletteAtTheStart, HasTheSessionsOfTheServerThatWasChosen) {
  Worker worker;
  // No terminal is remembered, so the window goes straight to the list of the chosen server and
  // shows that it is connecting.
  Desk desk({}, {}, {{headless::LocalMux{}, &worker}});
  EXPECT_THAT(desk.seen(), HasSubstr("Подключение…"));
  worker.attach();
  worker.tell(session("Проект[: make]", "u"));
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
}

// The pane was asked for before the palette opened. It takes its place behind the palette and gets
// the key that was typed for it, but doesn't push the palette away.
TEST_F(PaletteStory, APaneThatWasAskedForBeforeComesBehindIt) {
  desk.press("ctrl-tab");
  desk.press("l");
  open();
  Pane next(terminal.worker, "p2", "next $");
  next.epoch = 2;
  next.open(1);
  EXPECT_THAT(desk.seen(), HasSubstr("Проект"));
  EXPECT_THAT(asked(), ::testing::EndsWith("l")) << "it was typed for that pane";
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("next $"));
}

TEST_F(PaletteStory, EscapeWaitsForATerminalThatComesBackByItself) {
  terminal.worker.connected->connection->mark_lost("the gateway was killed");
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(std::chrono::seconds(10)));
  // A Status means that the worker goes on trying, whereas Failed means that it has given up. So
  // Escape may return to the old screen, and what is typed there is held.
  terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна"}});
  desk.settle();
  open();
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна"));
  escape();
  desk.type("ls");
  EXPECT_THAT(desk.seen(), HasSubstr("$")) << "the terminal as it was";

  Worker again;
  // The new worker takes over the old one's events, so to the window the same worker has found its
  // server again.
  std::swap(again.events, terminal.worker.events);
  again.attach();
  Pane pane(again, "p1", "$ welcome back");
  pane.epoch = 2;
  pane.open();
  EXPECT_THAT(desk.seen(), HasSubstr("welcome back"));
  // The held line comes first, before anything else that is typed or asked for later.
  EXPECT_THAT(again.asked(), ::testing::StartsWith("ls"));
}

// ---- Several servers ----

TEST_F(TwoServers, StandInOneListAndAPaneOfTheOtherOneOpens) {
  open();
  const std::string list = desk.seen();
  EXPECT_THAT(list, HasSubstr("Локально"));
  EXPECT_THAT(list, HasSubstr("mail"));
  desk.type("irc");
  EXPECT_THAT(desk.seen(), HasSubstr("Недоступны в пуле"));
  // The third server of the pool isn't running. It is still named, with its state, apart from the
  // rows that can be opened.
  EXPECT_THAT(desk.seen(), HasSubstr("none · ○ Не запущен"));
  enter();
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
  arrives(work, "p2", "irc says hello", 1);
  EXPECT_THAT(desk.seen(), HasSubstr("irc says hello"));
  EXPECT_EQ(desk.system->title, "work · shell p2 — ondrel-corvel");
  // Only one terminal is shown, so the first server is told to put its own aside once the other
  // has arrived.
  EXPECT_EQ(asked(), "<park>");
  desk.press("l");
  EXPECT_THAT(work.asked(), ::testing::EndsWith("l"));
}

// Ends the chosen row in two ways: it is gone from the list, or it stays there with a mark. In
// both cases what is typed straight on may have been meant for it, so neither a bare Enter nor a
// filter that finds another row may open anything.
TEST_F(TwoServers, WhatIsTypedForATerminalThatHasJustEndedRunsInNoOther) {
  for (const char* now : {"Работа[: mail]", "Работа[: mail | : irc~]"}) {
    work.tell(session("Работа[: mail | : irc]", "w"));
    open();
    // Selects the last row, which is "irc", just before that terminal ends.
    desk.press("pagedown", platform::VK_NEXT);
    work.tell(session(now, "w"));
    desk.settle();
    for (const char* command : {"", "ai", "rm"}) {  // "ai" would find "mail"
      desk.type(command);
      enter();
    }
    // Both servers are looked at, since the line must not start anything on the other machine
    // either.
    EXPECT_EQ(asked() + work.asked(), "") << now;
    pause();
    escape();
  }
}

TEST_F(TwoServers, AClickOpensNoTerminalThatHasJustComeUnderThePointer) {
  auto click_after = [&](const char* change) {
    // The place is taken before the list changes. By the time of the click the first server's new
    // rows have pushed "mail" down, and another row lies under the pointer.
    const vantor::Point mail = desk.place_of("mail");
    terminal.worker.tell(session(change, "u"));
    desk.settle();
    desk.click(mail);
    return asked() + work.asked();
  };
  open();
  EXPECT_EQ(click_after("Проект[: make vim top htop]"), "");
  escape();
  // The same with the list for jumping, which has to keep the same rule.
  desk.press("ctrl-shift-o", 'O');
  EXPECT_EQ(click_after("Проект[: make vim top htop less]"), "");
  pause();
  // After a pause the user has had time to see the new order, so a click at the row's present
  // place counts.
  desk.click(desk.place_of("mail"));
  EXPECT_THAT(work.asked(), HasSubstr("<activate p1>"));
}

TEST_F(TwoServers, AClickIntoTheSearchOpensNoNewTerminalThoughTheListHasGrownSince) {
  terminal.worker.tell(session("Проект[: make vim]", "u"));
  work.tell(session("Работа[: mail irc]", "w"));
  desk.press("ctrl-shift-o", 'O');
  pause();
  const vantor::Point irc = desk.place_of("irc");
  terminal.worker.tell(session("Проект[: make vim top]", "u"));
  // Each change is drawn before the next one comes. The click must be held against the list as the
  // user knew it and not just against the last frame.
  desk.settle();
  work.tell(session("Работа[: mail irc top]", "w"));
  desk.settle();
  work.asked();
  desk.click(irc);
  EXPECT_EQ(work.asked(), "");
}

// With "z" the list shows zen, zsh and zig, and the point lies on zsh, the second. After the
// change the rows are zen, zip and zig, so zip stands there, which is p3. The click must open
// nothing at first, and p3 only after a pause.
TEST_F(PaletteStory, AClickOpensNoNewTerminalThoughTheListHasGrownSince) {
  terminal.worker.tell(session("Проект[: bash zen fish zsh zig]", "u"));
  open();
  desk.type("z");  // only terminals are found, so that a new one may be the last row
  pause();
  const vantor::Point zsh = desk.place_of("zsh");
  terminal.worker.tell(session("Проект[: bash zen zip fish zig]", "u"));
  desk.settle();
  // This change isn't settled before the click, so it may arrive together with it. The added "zoo"
  // makes the list longer but leaves the second row as it is.
  terminal.worker.tell(session("Проект[: bash zen zip fish zig zoo]", "u"));
  asked();
  desk.click(zsh);
  EXPECT_EQ(asked(), "");
  pause();
  desk.click(zsh);
  EXPECT_EQ(asked(), "<activate p3>");
}

// A change elsewhere in the list must not block a row that stood still. "mail" keeps its place and
// opens at once, while "irc" ends and "top" moves up into its place, so a click there opens
// nothing.
TEST_F(TwoServers, AClickCountsWhereTheSameRowStoodBefore) {
  for (bool is_search : {true, false}) {
    SCOPED_TRACE(is_search);
    work.tell(session("Работа[: mail | : irc]", "w"));
    is_search ? desk.press("ctrl-shift-o", 'O') : open();
    pause();
    const vantor::Point mail = desk.place_of("mail");
    const vantor::Point irc = desk.place_of("irc");
    // One terminal ends, and another one has its place.
    auto changed =
        std::make_shared<ProjectedSession>(*session("Работа[: mail | : irc | : top]", "w"));
    // Takes the second pane out of the rows and its tab out of the space. The two have to agree,
    // and the numbers of the other panes stay as they are.
    changed->rows.erase(changed->rows.begin() + 1);
    changed->spaces[0].tabs.erase(changed->spaces[0].tabs.begin() + 1);
    work.tell(changed);
    EXPECT_EQ(desk.place_of("top").y, irc.y);
    // Makes the window draw once more with nothing but the light on the row changed. Such a frame
    // must not make the row count as long known.
    desk.system->input(vantor::PointerMove{.position = irc});
    desk.settle();  // the row is lit, and nothing else is new
    desk.click(irc);
    EXPECT_EQ(asked() + work.asked(), "");
    desk.click(mail);
    EXPECT_THAT(work.asked(), HasSubstr("<activate p1>"));
    escape();
  }
}

// The list first grows by itself, but then the user's own filter reorders it. Someone who has just
// typed is looking at the result, so no pause is needed.
TEST_F(TwoServers, AClickCountsAtOnceInAListThatTheUserHasChanged) {
  open();
  terminal.worker.tell(session("Проект[: make vim top htop]", "u"));
  desk.type("ir");
  desk.click(desk.place_of("irc"));
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
}

TEST_F(TwoServers, AQuestionInFrontOfAListThatChangesCanBeAnsweredAtOnce) {
  desk.system->shows_prompts = false;  // the window shows them itself
  open();
  // The window gets the sending end with the question, and the test keeps the other one to read
  // the answer.
  auto [reply, answer] = base::channel<bool>(1);
  terminal.worker.session.send({SessionEvent::PermissionRequested{std::move(reply), "Trust it?"}});
  const vantor::Point yes = desk.place_of("Разрешить");
  // The list behind the question moves, but its button doesn't. The rule that holds back clicks on
  // changed rows must not reach what stands in front.
  terminal.worker.tell(session("Проект[: make vim top htop less]", "u"));
  desk.settle();
  desk.click(yes);
  desk.settle();
  EXPECT_EQ(answer.try_recv(), true);
}

TEST_F(TwoServers, APauseIsMarkedAtOnceUntilItsEnd) {
  open();
  work.session.send({SessionEvent::PauseToggled{.instance_uuid = "w", .tab_ids = {"t1"}}});
  EXPECT_THAT(desk.seen(), HasSubstr("‖ Пауза"));
  // No answer from the server is sent in between. The mark has to go on the click alone.
  desk.click(desk.place_of("Возобновить все"));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("‖ Пауза")));
}

// A pane of the other server is on its way when a tab is asked for here. The later wish wins: the
// pane arrives and isn't shown, and the tab opens and gets the typed line.
TEST_F(TwoServers, ANewTabOpensThoughAnotherTerminalWasOnItsWay) {
  open();
  desk.type("irc");
  enter();
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
  open();
  desk.click(desk.place_of("Tab"));
  EXPECT_THAT(asked(), HasSubstr("<manage 1>")) << "beside the first terminal of this machine";
  arrives(work, "p2", "irc $", 1);
  // The session must list the new pane before the answer names it. Counted through, make is p1,
  // vim p2, and the bash of the second tab p3.
  terminal.worker.tell(session("Проект[Сборка: make vim | 2: bash] Игры[: bash]", "u"));
  const Source source{"local", "u", 1};
  // next_stamp() draws a fresh stamp, so one less is the stamp drawn last, which the request for
  // the tab was given.
  terminal.worker.session.send(
      {SessionEvent::TreeFormDone{source, {ManageOutcome::Created{"p3", {}}}, next_stamp() - 1}});
  desk.settle();
  arrives(terminal.worker, "p3", "new $", {});
  EXPECT_THAT(desk.seen(), HasSubstr("new $"));
  asked();
  desk.type("ls");
  EXPECT_EQ(asked(), "ls");
  EXPECT_THAT(work.asked(), Not(HasSubstr("ls")));
}

// The page tells the state of each server, and follows when one is lost while it is open. Escape
// leads from here to the sessions even though a terminal is there to go back to.
TEST_F(TwoServers, TheSettingsOfHeadlessServersTellHowEachIsReached) {
  open();
  desk.click(desk.place_of("Headless"));
  EXPECT_THAT(desk.seen(), HasSubstr("• work — "));
  work.connected->connection->shut_down();
  work.events.send({WorkerEvent::Failed{"The gateway is gone"}});
  EXPECT_THAT(desk.seen(), HasSubstr("The gateway is gone"));
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("Проект")) << "from there to the sessions";
  EXPECT_EQ(desk.system->title, "Настройки · Локально — ondrel Corvel");
}

// One step back from the first pane goes round to the last one of the other server, and one step
// forward from there returns to the first.
TEST_F(TwoServers, ControlTabGoesOverBoth) {
  desk.press("ctrl-shift-tab");
  desk.press("x");  // for the pane that comes
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
  // The key belongs to the pane that is coming, so the one still shown must not get it.
  EXPECT_EQ(asked(), "");
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(work.asked(), ::testing::EndsWith("x"));
  EXPECT_EQ(asked(), "<park>");
  desk.press("ctrl-tab");
  EXPECT_THAT(asked(), HasSubstr("<activate p1>"));
}

// Two keys for two terminals: "q" was typed while the first one was shown and is still unread when
// its connection breaks.
TEST_F(TwoServers, WhatALostTerminalNeverGotReachesNoOther) {
  desk.press("q");
  desk.press("ctrl-shift-tab");
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
  terminal.worker.connected->connection->mark_lost("the gateway was killed");
  // Gives back the queue of commands along with the news, with "q" still in it. The window must
  // not pass it on to the pane that comes from the other server.
  terminal.worker.events.send(
      {WorkerEvent::Status{"Связь потеряна", std::move(terminal.worker.commands)}});
  desk.settle();
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(desk.seen(), HasSubstr("irc"));
  EXPECT_THAT(work.asked(), Not(HasSubstr("q"))) << "it was typed for the other one";
  desk.press("y");
  EXPECT_EQ(work.asked(), "y");
}

// "q" is typed after the step to the other server. The first one then breaks and returns earlier
// than the awaited pane, but it mustn't get the key, which waits for p2.
TEST_F(TwoServers, WhatIsTypedForTheOtherOneWaitsForItThoughTheFirstComesBack) {
  desk.press("ctrl-shift-tab");
  desk.press("q");
  terminal.worker.connected->connection->mark_lost("the gateway was killed");
  terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна"}});
  desk.settle();
  Worker again;
  std::swap(again.events, terminal.worker.events);
  again.attach();
  desk.settle();
  Pane back(again, "p1", "$ ");
  back.epoch = 9;
  back.open();
  desk.settle();
  EXPECT_THAT(again.asked(), Not(HasSubstr("q")));
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(work.asked(), ::testing::EndsWith("q"));
}

// Here it is the awaited server that breaks, so the key can't be delivered any more. The user is
// told, and back at the first terminal only the new key is sent.
TEST_F(TwoServers, WhatWasTypedForTheOtherOneGoesWithItsConnection) {
  desk.press("ctrl-shift-tab");
  desk.press("q");
  work.connected->connection->mark_lost("the gateway was killed");
  work.events.send({WorkerEvent::Status{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна. Последний ввод мог не дойти."));
  desk.platform->fake_dispatcher->advance(std::chrono::seconds(1));
  escape();
  desk.press("y");
  EXPECT_EQ(asked(), "y");
}

// The only pane that waits for the user is on the other server, so the step has to look beyond the
// shown one. If that pane then fails, the message appears as for any chosen pane.
TEST_F(TwoServers, TheNextPaneThatWaitsMayBeOfAnyServer) {
  work.tell(session("Работа[: mail | : irc!]", "w"));
  desk.settle();
  desk.press("ctrl-shift-n", 'N');
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
  work.session.send({SessionEvent::PaneFailed{"The pane is gone", 1}});
  EXPECT_THAT(desk.seen(), HasSubstr("The pane is gone"));
}

TEST_F(TwoServers, TheJumpListHasThePanesOfBoth) {
  desk.press("ctrl-shift-o", 'O');
  EXPECT_THAT(desk.seen(), HasSubstr("mail"));
  // Typed key by key, as the list narrows with each letter. Only "irc" of the other server is left
  // for Enter.
  for (const char* key : {"i", "r", "c"}) desk.press(key);
  enter();
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
}

TEST_F(TwoServers, OneThatIsAwayIsNeitherListedNorDoesItCall) {
  auto session_now = session("Работа[: mail | : irc!]", "w");
  // Carries the count of waiting panes beside the rows, so the call in the window and the list
  // come from the same message.
  work.session.send({SessionEvent::SessionSnapshot{.meta = {.waiting = 1},
                                                   .instance_uuid = "w",
                                                   .panes = session_now->rows,
                                                   .session = session_now}});
  EXPECT_THAT(desk.seen(), HasSubstr("NEEDS YOU 1"));
  desk.press("ctrl-shift-o", 'O');
  EXPECT_THAT(desk.seen(), HasSubstr("irc"));
  work.connected->connection->mark_lost("the gateway was killed");
  work.events.send({WorkerEvent::Status{"Связь потеряна"}});
  // A server out of reach can't be answered, so its rows and its share of the call both go, though
  // nothing was said of its session having ended.
  EXPECT_THAT(desk.seen(), Not(HasSubstr("irc")));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("NEEDS YOU")));

  // Has the same instance as before, "w". Its rows and its call return as soon as it is attached,
  // with no new snapshot sent by this test.
  Worker again("w");
  std::swap(again.events, work.events);
  again.attach();
  EXPECT_THAT(desk.seen(), HasSubstr("irc"));
  EXPECT_THAT(desk.seen(), HasSubstr("NEEDS YOU 1"));
}

// Failed ends the lost server's worker, and a new attempt begins. Until that brings a session, its
// rows are gone and its name stands with the reason, while the other server's tree stays usable.
TEST_F(TwoServers, WhenOneIsLostTheOtherOnesTreeIsBack) {
  open();
  Worker again("w");
  desk.servers[0].second = &again;
  work.connected->connection->shut_down();
  work.events.send({WorkerEvent::Failed{"Связь потеряна"}});
  const std::string list = desk.seen();
  EXPECT_THAT(list, HasSubstr("Проект"));
  EXPECT_THAT(list, Not(HasSubstr("mail")));
  EXPECT_THAT(list, HasSubstr("work · × Связь потеряна"));
  again.attach();
  again.tell(session("Работа[: mail]", "w"));
  EXPECT_THAT(desk.seen(), HasSubstr("mail"));
}

// The shown terminal's server is being looked for, and its worker still lives. Escape therefore
// leads back to the old screen with the state of the search, although the other server could be
// listed.
TEST_F(TwoServers, EscapeLeadsBackToATerminalThatItsWorkerStillLooksFor) {
  terminal.worker.connected->connection->shut_down();
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(std::chrono::seconds(10)));
  terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна. Повтор №1"}});
  desk.settle();
  open();
  EXPECT_THAT(desk.seen(), HasSubstr("Работа")) << "the other one is listed";
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("$"));
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна. Повтор №1"));
  // Held until the terminal is back, and then delivered to the same pane through the new
  // connection.
  desk.type("l");

  Worker again;
  std::swap(again.events, terminal.worker.events);
  again.attach();
  Pane pane(again, "p1", "back $ ");
  pane.epoch = 2;
  pane.open();
  EXPECT_THAT(desk.seen(), HasSubstr("back $"));
  EXPECT_THAT(again.asked(), HasSubstr("l"));
}

// The same loss while the palette stays open: the list keeps the other server's rows and tells of
// the attempts. When the pane is back, the notice goes by itself, and Escape shows the new screen.
TEST_F(TwoServers, TheOtherOneIsListedWhileTheShownOneIsLookedFor) {
  open();
  terminal.worker.connected->connection->shut_down();
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(std::chrono::seconds(10)));
  terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна. Повтор №1"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Работа"));
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна. Повтор №1"));

  Worker again;
  std::swap(again.events, terminal.worker.events);
  again.attach();
  Pane pane(again, "p1", "back $ ");
  pane.epoch = 2;
  pane.open();
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Связь потеряна")));
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("back $"));
}

TEST_F(TwoServers, ThatOneIsLostIsToldUntilItIsBackThoughNoTerminalIsOpen) {
  open();
  desk.click(desk.place_of("Локально"));
  // The terminal has ended before the connection breaks. No pane is left to show the loss, so the
  // list has to tell of it until the server is back.
  terminal.pane.glass->set_end("exited");
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна. Повтор №1"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна. Повтор №1"));
  Worker again;
  std::swap(again.events, terminal.worker.events);
  again.attach();
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Связь потеряна")));
}

TEST_F(TwoServers, WhenTheShownOneIsLostTheOtherOneIsListed) {
  open();
  terminal.worker.connected->connection->shut_down();
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(std::chrono::seconds(10)));
  // Failed, in place of the Status used above: nobody looks for this server any longer, so the way
  // back to its terminal is going to fail.
  terminal.worker.events.send({WorkerEvent::Failed{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Работа"));
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна"));
  escape();
  // The window tries to go back to the terminal. Its brain has gone, and the other server is still
  // there.
  EXPECT_TRUE(sees_soon(desk, "Не удалось восстановить прежний терминал"));
  EXPECT_THAT(desk.seen(), HasSubstr("Работа"));
}

// ---- Back from another window ----

TEST_F(PaletteStory, AClickThatBringsTheWindowToTheFrontAnswersNoMessage) {
  desk.system->set_active(false);
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"the server is gone"}});
  const vantor::Point button = desk.place_of("Новый терминал");
  // This pause lies before the window comes to the front, so it doesn't count as time to read. The
  // one further down does.
  pause();
  desk.system->set_active(true);
  desk.click(button);
  EXPECT_THAT(desk.seen(), HasSubstr("the server is gone"));
  // The theme can be changed at once. Only what would open or leave a terminal has to wait.
  desk.click(desk.place_of("Тема: Авто"));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Тема: Авто"))) << "that leads nowhere";
  pause();
  desk.click(button);
  EXPECT_THAT(desk.seen(), Not(HasSubstr("the server is gone"))) << "it tries to open one";
}

TEST_F(PaletteStory, AMessageTellsOfWhatWasTypedForATerminalThatNeverCame) {
  Worker again;
  desk.servers = {{headless::LocalMux{}, &again}};
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"the server is gone"}});
  pause();
  enter();  // a new terminal
  desk.type("make");
  enter();
  // Makes sure that the second worker was really started. Otherwise the failure sent next would
  // reach nobody.
  ASSERT_TRUE(again.events);
  again.events.send({WorkerEvent::Failed{"no answer"}});
  desk.settle();
  desk.platform->fake_dispatcher->advance(std::chrono::seconds(5));
  // The message has two parts: why the terminal didn't come, and that the line typed for it may be
  // lost.
  EXPECT_THAT(desk.seen(), HasSubstr("no answer. Последний ввод мог не дойти."));
}

// The step is pressed at a message about one machine, and the only terminals left are on the
// other. The first step must not lead there, or "make" would run on the wrong machine. After a
// further pause the step is a clear wish and is followed.
TEST_F(TwoServers, BackAtAMessageAStepLeadsToNoOtherMachine) {
  desk.system->set_active(false);
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"the server is gone"}});
  pause();
  desk.system->set_active(true);
  pause();
  work.asked();
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.type("make");
  enter();
  EXPECT_EQ(work.asked(), "");
  pause();
  desk.press("ctrl-tab", platform::VK_TAB);
  EXPECT_THAT(work.asked(), HasSubstr("<activate p1>"));
}

TEST_F(PaletteStory, BackAtAListAStepLosesNothing) {
  // Ctrl+D ends the shell, and the window is in the background when the list takes its place.
  desk.press("ctrl-d", 'D');
  desk.system->set_active(false);
  terminal.pane.end(session("Проект[Сборка: make vim]", "u"));
  pause();
  desk.system->set_active(true);
  pause();
  asked();
  // Nothing has been typed since the shell ended, so the step must not bring up the notice of lost
  // input. The filter works as usual afterwards.
  desk.press("ctrl-tab", platform::VK_TAB);
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Последний ввод мог не дойти")));
  pause();
  desk.type("vim");
  enter();
  EXPECT_EQ(asked(), "<activate p2>");
}

// Runs the same story for several first acts after the return, some clicks and some keys. None of
// them shows that the user has noticed that the terminal is gone.
struct BackWithoutALook : TwoServers, ::testing::WithParamInterface<const char*> {};

INSTANTIATE_TEST_SUITE_P(Palette, BackWithoutALook,
                         ::testing::Values("Сессии", "Поиск…", "ctrl-c", "ctrl-l", "ctrl-tab",
                                           "ctrl-shift-o"));

TEST_P(BackWithoutALook, TheNextLineRunsInNoOtherTerminal) {
  const std::string first = GetParam();  // where the window is clicked, or what is pressed there
  desk.press("ctrl-d", 'D');
  desk.system->set_active(false);
  terminal.pane.end(session("Проект[Сборка: make vim]", "u"));
  EXPECT_THAT(desk.seen(), HasSubstr("Session detached"));
  pause();
  asked();
  desk.system->set_active(true);
  // Tells the two kinds of values apart: those that begin with "ctrl" are keys, the others are
  // texts to click on.
  const bool is_key = first.starts_with("ctrl");
  // The click comes before the pause, as it is what brings the window to the front. A key comes
  // after it.
  if (!is_key) desk.click(desk.place_of(first));
  pause();
  if (is_key) desk.press(first);
  enter();
  // Enter follows directly on the first act, so it may be the end of a line meant for the old
  // shell. Neither server may be asked for anything.
  EXPECT_EQ(asked() + work.asked(), "");
}

}  // namespace
}  // namespace corvel
