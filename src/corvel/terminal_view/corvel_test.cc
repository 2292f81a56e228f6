// Stories of somebody who works in the terminal view.
#include "corvel/terminal_view/corvel.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "corvel/terminal_view/testing/desk.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::Not;

TEST(Corvel, ComesBackToTheTerminalThatWasLeft) {
  Worker worker;
  Desk desk(RememberedTerminal{worker.binding(), worker.start()});
  desk.settle();
  // Until the terminal is there, the window bears no name, not even that of the program.
  EXPECT_EQ(desk.system->title, "");
  worker.attach();
  desk.settle();
  // Attaching alone sends nothing: the size must not be asked for before it is known that the
  // right terminal has come.
  EXPECT_EQ(worker.asked(), "");

  Pane pane(worker, "p1", "user@host:~$ ");
  pane.title = "not yet named";
  pane.open();
  // The same pane is opened a second time under another title, and the window has to take the
  // later one.
  pane.title = "shell p1";
  pane.open();
  EXPECT_THAT(desk.seen(), HasSubstr("user@host:~$"));
  EXPECT_EQ(desk.system->title, "Локально · shell p1 — ondrel-corvel");
  // The terminal that came is the one that was left, so now it gets the window's size.
  EXPECT_THAT(worker.asked(), ::testing::MatchesRegex("<[0-9]+x[0-9]+>"));
  // This passes the 15 seconds after which begin_resume gives up. The painted terminal has ended
  // that wait, so it has to stay on the screen.
  desk.platform->fake_dispatcher->advance(20s);
  EXPECT_THAT(desk.seen(), HasSubstr("user@host:~$"));
}

TEST(Corvel, KeysAndTextReachTheProgramInTheirOrder) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  for (char letter : std::string_view("ls")) desk.press(std::string(1, letter));
  desk.press("enter", platform::VK_RETURN);
  desk.press("up", platform::VK_UP);
  desk.press("ctrl-c", 'C');
  desk.press("ctrl-с", 'C');  // the Cyrillic letter of the same key
  desk.press("alt-v", 'V');   // pastes pictures, and isn't the program's
  // Enter becomes a carriage return and the arrow an escape sequence. Both ctrl-c presses give
  // 0x03, because the key counts and not the letter of the layout. Alt-v adds nothing.
  EXPECT_EQ(terminal.worker.asked(), "ls\r\x1b[A\x03\x03");
  desk.settle();
  desk.platform->fake_dispatcher->advance(1s);  // there was no picture to paste

  terminal.pane.print("ls\r\nnotes.txt\r\n$ ");
  EXPECT_THAT(desk.seen(), HasSubstr("notes.txt"));
  terminal.pane.print("\x1b[?1h");  // application cursor keys
  desk.press("up", platform::VK_UP);
  // In this mode the arrow is sent with O in place of the bracket. The earlier keys are missing
  // here because asked() hands over what has come since it was last called.
  EXPECT_EQ(terminal.worker.asked(), "\x1bOA");
}

TEST(Corvel, WhatIsComposedStandsAtTheCaretUntilItIsTyped) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  desk.system->input_handler->set_composition(std::nullopt, "nihon", std::nullopt);
  EXPECT_THAT(desk.seen(), HasSubstr("nihon"));
  // The range counts UTF-16 units from the start of the composed text, and the five letters of
  // "nihon" give 0 to 5.
  EXPECT_EQ(desk.system->input_handler->composition(), (vantor::Utf16Range{0, 5}));
  desk.press("enter", platform::VK_RETURN);  // for the input method
  // Enter may just confirm a candidate while something is composed, so the program must not get a
  // carriage return.
  EXPECT_EQ(terminal.worker.asked(), "");
  desk.press("ctrl-c", 'C');  // which that didn't want
  EXPECT_EQ(terminal.worker.asked(), "\x03");
  // The finished text takes the place of the composed one: "nihon" goes from the screen, and the
  // program gets the two characters once.
  desk.type("日本");
  EXPECT_THAT(desk.seen(), Not(HasSubstr("nihon")));
  EXPECT_EQ(terminal.worker.asked(), "日本");
}

TEST(Corvel, APasteCannotEndItselfAndRunCommands) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  // The clipboard holds the sequence that ends a bracketed paste, followed by a command and a line
  // break.
  desk.platform->clipboard = vantor::ClipboardItem::from_text("one\r\ntwo\x1b[201~\trm\n");
  desk.press("ctrl-v", 'V');
  // The escape character is taken out, so the rest of the marker is plain text. The tab stays, and
  // both "\r\n" and "\n" become a single "\r", as if Enter had been pressed.
  EXPECT_EQ(terminal.worker.asked(), "one\rtwo[201~\trm\r");
  // Holding the key must not paste again, and neither must the same key under its Cyrillic letter.
  // The release below makes the next press count.
  desk.press("ctrl-v", 'V', true);
  desk.press("ctrl-м", 'V');
  EXPECT_EQ(terminal.worker.asked(), "") << "the key is still down";

  desk.release("v", 'V');
  // The program asks for bracketed paste. From here on the text goes between the 200 and 201
  // markers, and its line breaks are sent as "\n" instead of "\r".
  terminal.pane.print("\x1b[?2004h");
  desk.press("ctrl-м", 'V');
  // The one real end marker is the last thing sent. The one from the clipboard has lost its escape
  // character and stays inside as text.
  EXPECT_EQ(terminal.worker.asked(), "\x1b[200~one\ntwo[201~\trm\n\x1b[201~");
}

TEST(Corvel, PastedLinesDontRunInAShellThatIsOnlyStarting) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  desk.platform->clipboard = vantor::ClipboardItem::from_text("one\ntwo");
  desk.press("ctrl-tab", platform::VK_TAB);
  // The step to the next pane is still under way, so the paste has to wait for a terminal that
  // isn't there yet.
  desk.press("ctrl-v", 'V');
  // This pane comes without a prompt. Lines handed to it now could be run one by one by whatever
  // is starting, so they are held back and the user reads that input may be lost.
  Pane next(terminal.worker, "p2", "");
  next.epoch = 2;
  next.open(1);
  EXPECT_THAT(desk.seen(), HasSubstr("Оболочка ещё не была готова. Последний ввод мог не дойти."));
  EXPECT_THAT(terminal.worker.asked(), Not(HasSubstr("one")));
}

// Plays a selection with the left button. The move has to carry the pressed button, or it would be
// mere hovering.
void drag(Desk& desk, vantor::Point from, vantor::Point to) {
  desk.system->input(vantor::ButtonPress{.position = from});
  desk.system->input(
      vantor::PointerMove{.position = to, .pressed_button = vantor::MouseButton::Left});
  desk.system->input(vantor::ButtonRelease{.position = to});
}

TEST(Corvel, WhatIsSelectedIsCopied) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  // The prompt "$ " takes two cells, so this text fills the first row exactly and "bcd" wraps into
  // the second.
  const std::string row(Pane::columns - 2, 'a');
  terminal.pane.print(row + "bcd");  // goes on in the second row
  desk.settle();
  // Letting go of the button copies by itself, before a key is pressed. What is copied ends with
  // the first row: nothing of "bcd", and no line break.
  drag(desk, {20, 30}, {918, 30});
  ASSERT_TRUE(desk.platform->clipboard);
  EXPECT_EQ(desk.platform->clipboard->text(), "$ " + row);

  // The clipboard is emptied so that the next check proves the shortcut and not the copy that the
  // drag has made.
  desk.platform->clipboard.reset();
  desk.press("ctrl-shift-c", 'C');
  EXPECT_EQ(desk.platform->clipboard->text(), "$ " + row);
  // Clearing the screen takes the selected cells away, and the selection has to go with them
  // instead of copying what now stands there.
  terminal.pane.print("\x1b[2J");
  desk.settle();
  desk.platform->clipboard.reset();
  desk.press("ctrl-shift-c", 'C');
  EXPECT_FALSE(desk.platform->clipboard) << "the selected text is gone";
  // Without a selection the shortcut must not fall through to the program as ctrl-c, which would
  // be 0x03.
  EXPECT_EQ(terminal.worker.asked(), "") << "and nothing was interrupted";
}

TEST(Corvel, WhatIsSelectedBesideAFormulaIsCopied) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  terminal.pane.print("\x1b[2J\x1b[H\\(x\\) word\r\n$ ");
  desk.settle();
  // The formula has to be drawn as a picture before the drag, or the story would test plain text.
  ASSERT_TRUE(desk.seen().contains("image"));
  // The drag covers the word after the picture. Where it falls on the screen has to be matched to
  // the right cells of the text, so that neither formula source nor a cut word is copied.
  drag(desk, {38, 30}, {66, 30});
  ASSERT_TRUE(desk.platform->clipboard);
  EXPECT_EQ(desk.platform->clipboard->text(), "word");
  desk.platform->clipboard.reset();
  desk.press("ctrl-shift-c", 'C');
  ASSERT_TRUE(desk.platform->clipboard);
  EXPECT_EQ(desk.platform->clipboard->text(), "word");
}

TEST(Corvel, FormulasAreThereForWhoeverComesBackToTheirTerminal) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  terminal.pane.print("\x1b[2J\x1b[H\\(x\\)\r\n$ ");
  EXPECT_THAT(desk.seen(), HasSubstr("image"));
  Pane next(terminal.worker, "p2", "% ");
  desk.press("ctrl-tab", platform::VK_TAB);
  next.open(1);
  EXPECT_THAT(desk.seen(), Not(HasSubstr("image")));
  desk.press("ctrl-tab", platform::VK_TAB);
  // The pane prints nothing on its return, so the picture has to come from what its screen already
  // holds and not from new output.
  terminal.pane.open(2);
  EXPECT_THAT(desk.seen(), HasSubstr("image"));
}

TEST(Corvel, AProgramCopies) {
  Terminal terminal;
  // OSC 52 is the sequence by which a program sets the clipboard. Its payload is base64, here for
  // the text expected below.
  terminal.pane.print("\x1b]52;c;Y29waWVk\x07");
  terminal.desk.settle();
  ASSERT_TRUE(terminal.desk.platform->clipboard);
  EXPECT_EQ(terminal.desk.platform->clipboard->text(), "copied");

  // What a program copied before its pane was shown is old, and the user has copied something
  // since.
  Pane other(terminal.worker, "p2", "% ");
  other.print("\x1b]52;c;Y29waWVk\x07");
  terminal.desk.app->write_to_clipboard(vantor::ClipboardItem::from_text("the user's own"));
  terminal.desk.press("ctrl-tab", platform::VK_TAB);
  other.epoch = 2;
  other.open(1);
  terminal.desk.settle();
  // More output after the pane is shown makes the view look at it again. The old copy must not
  // surface then either.
  other.print("x");
  terminal.desk.settle();
  EXPECT_EQ(terminal.desk.platform->clipboard->text(), "the user's own");
}

TEST(Corvel, TheTerminalFollowsTheSizeOfTheWindowAndOfTheFont) {
  Terminal terminal;
  terminal.desk.system->resize({500, 400});
  terminal.desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "<66x17>");
  // A larger font leaves room for fewer cells: 66x17 shrinks to 58x16 in the same window, and
  // ctrl-0 brings the first grid back.
  terminal.desk.press("ctrl-=", platform::VK_OEM_PLUS);
  terminal.desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "<58x16>");
  terminal.desk.press("ctrl-0", '0');
  terminal.desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "<66x17>");
}

TEST(Corvel, TypingGoesOnWhileAnotherPaneIsOnItsWay) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  desk.press("a");
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.press("b");
  desk.press("enter", platform::VK_RETURN);
  // The step went out at once, but "b" and Enter did not: they are meant for the pane that is
  // coming, and the old one must not get them.
  EXPECT_EQ(terminal.worker.asked(), "a<jump 0>");

  Pane next(terminal.worker, "p2", "% ");
  next.epoch = 2;
  // The number is that of the request being answered. The step above was the first, so the keys
  // that waited belong to this pane and are handed over now.
  next.open(1);
  EXPECT_THAT(desk.seen(), HasSubstr("%"));
  EXPECT_EQ(terminal.worker.asked(), "b\r");
  EXPECT_EQ(desk.system->title, "Локально · shell p2 — ondrel-corvel");

  // While the first step is under way, the others add up: two forwards, one back and one forwards.
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("ctrl-tab", platform::VK_TAB);
  // One request is under way at a time, so the four later presses have sent nothing yet.
  EXPECT_EQ(terminal.worker.asked(), "<jump 0>");
  next.epoch = 3;
  next.open(2);
  desk.settle();
  // The four presses add up to 1 + 1 - 1 + 1 = 2, and they go out as one request once the first
  // step has been answered.
  EXPECT_EQ(terminal.worker.asked(), "<walk 2>");

  // What was meant for a pane that doesn't come is for nobody.
  desk.press("x");
  // The walk was the third request, after the two jumps, so this failure answers it. The "x" that
  // waited is dropped: at the end the worker has still been asked nothing.
  terminal.worker.session.send({SessionEvent::PaneFailed{"gone", 3}});
  EXPECT_THAT(desk.seen(), HasSubstr("gone"));
  desk.platform->fake_dispatcher->advance(1s);
  desk.press("escape", platform::VK_ESCAPE);
  EXPECT_THAT(desk.seen(), HasSubstr("%"));
  EXPECT_EQ(terminal.worker.asked(), "");
}

TEST(Corvel, AfterTheOnlyShellHasEndedTheListOffersAnother) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  desk.press("ctrl-d", 'D');
  EXPECT_EQ(terminal.worker.asked(), "\x04");
  terminal.pane.end();
  EXPECT_THAT(desk.seen(), HasSubstr("Session detached: exited"));
  // Keys pressed right after the end may still be meant for the shell. After this pause they count
  // for the list.
  desk.platform->fake_dispatcher->advance(1s);
  desk.press("down", platform::VK_DOWN);
  desk.press("enter", platform::VK_RETURN);
  // Enter is still held after it chose the new shell. Its repeats must not be kept as input, or
  // the shell would start with an empty line.
  desk.press("enter", platform::VK_RETURN, true);
  desk.type("ls");
  desk.release("enter", platform::VK_RETURN);
  desk.press("enter", platform::VK_RETURN);
  // The letters and the second Enter wait for the new shell. They arrive below as "ls\r", with a
  // single carriage return, so the repeat was dropped.
  EXPECT_EQ(terminal.worker.asked(), "<new>");
  Pane fresh(terminal.worker, "p9", "new$ ");
  fresh.open();
  EXPECT_THAT(desk.seen(), HasSubstr("new$"));
  EXPECT_EQ(terminal.worker.asked(), "ls\r");
}

TEST(Corvel, WhatWasTypedForTheOldTerminalDoesNotOpenAnother) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  // Up and Enter repeat the last command in a shell, but in a list they would select an entry and
  // open it.
  auto call_last_command = [&] {
    desk.press("up", platform::VK_UP);
    desk.press("enter", platform::VK_RETURN);
  };
  call_last_command();
  EXPECT_EQ(terminal.worker.asked(), "\x1b[A\r");
  terminal.pane.end();
  EXPECT_THAT(desk.seen(), HasSubstr("Session detached: exited"));
  call_last_command();
  call_last_command();
  // Both rounds came without a pause after the end, so they are taken as typed for the old shell
  // and open nothing.
  EXPECT_EQ(terminal.worker.asked(), "");
  desk.platform->fake_dispatcher->advance(1s);
  desk.press("down", platform::VK_DOWN);
  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(terminal.worker.asked(), "<new>");
}

TEST(Corvel, TypingAndClickingTakeTheSizeBackFromAnotherClient) {
  Terminal terminal;
  terminal.desk.press("a");
  EXPECT_EQ(terminal.worker.asked(), "a");
  // Another client has made the terminal 80x50, while this window has room for 129x27.
  terminal.pane.glass->apply_output(mux_proto::Resized{.cols = 80, .rows = 50});
  terminal.desk.press("b");
  // The size goes ahead of the key, so that the program answers "b" in the grid that this window
  // shows.
  EXPECT_EQ(terminal.worker.asked(), "<129x27>b");
  terminal.desk.click({100, 100});
  EXPECT_EQ(terminal.worker.asked(), "<129x27>") << "the newest lines may be out of view";

  // A press may still become a drag, so it must not ask for the size yet. This one does, and
  // nothing is asked even when the button is let go.
  terminal.desk.system->input(vantor::ButtonPress{.position = {8, 10}});
  terminal.desk.system->input(
      vantor::PointerMove{.position = {60, 10}, .pressed_button = vantor::MouseButton::Left});
  terminal.desk.system->input(vantor::ButtonRelease{.position = {60, 10}});
  EXPECT_EQ(terminal.worker.asked(), "") << "another size would end the selection";
}

TEST(Corvel, ALostConnectionIsOpenedAgain) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  terminal.worker.connected->connection->mark_lost("the brain was killed");
  // The connection is lost but the view hasn't heard of it yet, so this letter begins a line that
  // nobody will finish for the user.
  desk.press("x");
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Связь с локальным mux потеряна"));
  EXPECT_EQ(desk.system->title, "ondrel-corvel");
  desk.platform->fake_dispatcher->advance(1s);

  // This Enter belongs to the "x" typed above. If it counted as an answer to the message, the user
  // would set off a new connection without having read why the old one broke.
  desk.press("enter", platform::VK_RETURN);
  EXPECT_THAT(desk.seen(), HasSubstr("Связь с локальным mux потеряна")) << "it ended the line";
  desk.platform->fake_dispatcher->advance(1s);

  // No brain has the name that tests use. A thread of its own finds that out.
  desk.press("enter", platform::VK_RETURN);
  EXPECT_TRUE(sees_soon(desk, "Локально · Не запущен")) << desk.seen();
}

TEST(Corvel, WhoeverLosesInputWithAConnectionReadsSo) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  terminal.worker.connected->connection->mark_lost("the brain was killed");
  terminal.worker.events.send({WorkerEvent::Failed{"потеряна"}});
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Последний ввод"))) << "nothing was typed";
  // The failure is known by now and no terminal is on its way, so this letter has nowhere to wait
  // and the user has to be told.
  desk.press("x");
  EXPECT_THAT(desk.seen(), HasSubstr("Последний ввод")) << "that was for nobody";

  Terminal busy;
  busy.worker.connected->connection->mark_lost("the brain was killed");
  busy.desk.press("x");
  // The event brings the worker's commands back, and "x" is among them. It can still be typed on a
  // new connection, so there is no loss to report yet.
  busy.worker.events.send({WorkerEvent::Failed{"потеряна", std::move(busy.worker.commands)}});
  EXPECT_THAT(busy.desk.seen(), Not(HasSubstr("Последний ввод"))) << "all of it waits";
  busy.desk.platform->fake_dispatcher->advance(1s);
  // Escape gives up the way back, and with it the "x" that waited. The list of servers therefore
  // has to carry the warning.
  busy.desk.press("escape", platform::VK_ESCAPE);
  EXPECT_THAT(told_to_servers(busy.desk), HasSubstr("сервер. Последний ввод мог не дойти."));
}

TEST(Corvel, ATerminalThatIsOnItsWayIsTypedIntoAlready) {
  Worker worker;
  Desk desk(RememberedTerminal{worker.binding(), worker.start()});
  desk.press("l");
  desk.press("s");
  desk.press("enter", platform::VK_RETURN);
  worker.attach();
  // An error from the session must not take the place of the waiting message while the terminal is
  // still expected.
  worker.session.send({SessionEvent::ShowError{"no matter"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Возвращаемся в терминал…"));
  Pane pane(worker, "p1", "$ ");
  pane.open();
  EXPECT_THAT(desk.seen(), HasSubstr("$"));
  // What was typed before the worker was even attached comes first and in order. Other requests,
  // such as the window's size, may follow it.
  EXPECT_THAT(worker.asked(), ::testing::StartsWith("ls\r"));
}

TEST(Corvel, WhereThereIsNoTerminalEscapeLeadsToTheServers) {
  Desk desk;
  ASSERT_TRUE(sees_soon(desk, "Не запущен")) << desk.seen();
  desk.platform->fake_dispatcher->advance(1s);
  desk.press("escape", platform::VK_ESCAPE);
  // Nothing was typed and nothing was lost, so the list of servers opens without a notice.
  EXPECT_EQ(told_to_servers(desk), "");
  // The file is written in the background, and reading it before the writer has finished could
  // find the old state.
  desk.profile->writer.wait();
  auto doc = StateStore(last_active_path(desk.folder.path())).load<headless::LastActive>();
  ASSERT_TRUE(doc && *doc);
  EXPECT_TRUE(std::holds_alternative<headless::ServersList>((*doc)->value)) << "the next start";
}

TEST(Corvel, ATerminalThatIsNotTheOneThatWasLeftIsNotShown) {
  Worker worker;
  // The binding names a pane that this worker doesn't have, so attaching succeeds and the return
  // still fails.
  Desk desk(RememberedTerminal{worker.binding("gone"), worker.start()});
  desk.settle();
  worker.attach();
  constexpr char not_restored[] = "Не удалось восстановить прежний терминал. Выберите сервер.";
  EXPECT_EQ(told_to_servers(desk), not_restored);

  Worker silent;
  Desk waiting(RememberedTerminal{silent.binding(), silent.start()});
  EXPECT_THAT(waiting.seen(), HasSubstr("Возвращаемся в терминал…"));
  // This worker never attaches. The timer of begin_resume runs out while nothing is shown, and as
  // there is no other connection to turn to, fail_resume leaves for the list of servers.
  waiting.platform->fake_dispatcher->advance(15s);
  EXPECT_EQ(told_to_servers(waiting), not_restored);
}

TEST(Corvel, ThePaneThatIsShownIsTheOneToComeBackTo) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  // Reads the file as the next start would. An empty name stands for a missing file as well as for
  // one that holds something other than a terminal.
  auto remembered = [&] {
    desk.profile->writer.wait();
    StateStore store(last_active_path(desk.folder.path()));
    auto doc = store.load<headless::LastActive>();
    auto* exact = doc && *doc ? std::get_if<headless::ExactTerminal>(&(*doc)->value) : nullptr;
    return exact ? exact->pane : "";
  };
  EXPECT_EQ(remembered(), "") << "a terminal that was restored is in the file already";
  desk.press("ctrl-tab", platform::VK_TAB);
  Pane next(terminal.worker, "p2", "% ");
  next.epoch = 2;
  next.open(1);
  desk.settle();
  EXPECT_EQ(remembered(), "p2");

  // Plays a second window that shares the file and writes its own pane over what this one has
  // stored.
  auto open_in_another_window = [&](std::string pane) {
    StateStore store(last_active_path(desk.folder.path()));
    EXPECT_TRUE(store.claim());
    EXPECT_TRUE(store.save_checked<headless::LastActive>(terminal.worker.binding(pane)));
  };
  open_in_another_window("p1");
  // Leaving the window and returning makes it store its pane again, so the window used last
  // decides where the next start leads.
  for (bool is_active : {false, true}) {
    desk.system->is_active = is_active;
    desk.system->callbacks->on_active_status_change(is_active);
    desk.settle();
  }
  EXPECT_EQ(remembered(), "p2") << "the user is back here";

  next.glass->set_end("exited");
  auto tell = [&](std::string note) {
    terminal.worker.session.send({SessionEvent::SessionsListed{"local", {}, note, nullptr}});
    desk.settle();
  };
  tell("Session detached: exited");
  EXPECT_EQ(remembered(), "") << "it has ended";
  // The ended pane has been taken out of the file once. A later listing must not clear it again,
  // because by then the entry belongs to the other window.
  open_in_another_window("p1");
  tell("");
  EXPECT_EQ(remembered(), "p1");
}

TEST(Corvel, TheWheelScrollsTheHistoryAndTypingComesBack) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  // The grid has 27 rows and the last one holds the cursor, so line34 to line59 are in view and
  // line20 is history.
  for (int i = 0; i < 60; ++i) terminal.pane.print(fmt::format("line{}\r\n", i));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("line20")));
  desk.system->input(vantor::WheelScroll{.position = {100, 100},
                                         .delta = {vantor::ScrollDelta::Unit::Lines, {0, 25}}});
  EXPECT_THAT(desk.seen(), HasSubstr("line20"));
  // A key goes to the program and also brings the view back to the newest lines, where its echo
  // will appear.
  desk.press("x");
  EXPECT_THAT(desk.seen(), Not(HasSubstr("line20")));
  EXPECT_EQ(terminal.worker.asked(), "x");
}

TEST(Corvel, APaneThatCallsForTheUserHearsThatItWasSeen) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  auto call = [&](uint64_t stamp) {
    terminal.worker.session.send(
        {SessionEvent::PaneMetaChanged{{.stamp = stamp}, {1, {"local", "u", "p1"}}}});
    desk.settle();
  };
  call(7);
  EXPECT_EQ(terminal.worker.asked(), "<seen 7>");
  // A call is answered once. Further rounds without a new stamp must not send the same answer
  // again.
  desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "");

  auto activate = [&](bool is_active) {
    desk.system->is_active = is_active;
    desk.system->callbacks->on_active_status_change(is_active);
    desk.settle();
  };
  activate(false);
  call(8);
  EXPECT_EQ(terminal.worker.asked(), "") << "the user is in another window";
  // Call 8 was kept while the window was inactive, and returning to it is enough to answer it.
  activate(true);
  EXPECT_EQ(terminal.worker.asked(), "<seen 8>");

  // The screen needs more lines than it can show, or the wheel below would have nothing to scroll.
  for (int i = 0; i < 60; ++i) terminal.pane.print("line\r\n");
  desk.settle();
  auto scroll = [&](float lines) {
    desk.system->input(vantor::WheelScroll{
        .position = {100, 100}, .delta = {vantor::ScrollDelta::Unit::Lines, {0, lines}}});
  };
  scroll(25);
  call(9);
  EXPECT_EQ(terminal.worker.asked(), "") << "the user reads something older";
  // Back at the newest lines the user can see what called, so the answer for stamp 9 goes out now,
  // without another call.
  scroll(-25);
  desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "<seen 9>");
}

TEST(Corvel, FollowsTheDesktopIntoTheDark) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  const std::string by_day = desk.seen();
  desk.system->appearance = vantor::WindowAppearance::Dark;
  desk.system->callbacks->on_appearance_changed();
  // Nothing was printed in between, so the difference lies in the colours, which seen() has to
  // include.
  EXPECT_NE(desk.seen(), by_day);
}

TEST(Corvel, NothingIsDrawnWhileNothingHappens) {
  Terminal terminal;
  terminal.desk.settle();
  // Timers that are still pending may draw a last time. The count is taken after them, so that it
  // starts from rest.
  terminal.desk.platform->fake_dispatcher->advance(1s);
  int frames = terminal.desk.system->frames_drawn;
  for (int i = 0; i < 100; ++i) terminal.desk.settle();
  EXPECT_EQ(terminal.desk.system->frames_drawn, frames);
  // The output does arrive and is processed, but it resets attributes that nothing uses, so it
  // must not cost a frame.
  terminal.pane.print("\x1b[m");  // changes nothing that can be seen
  terminal.desk.settle();
  EXPECT_EQ(terminal.desk.system->frames_drawn, frames);
}

}  // namespace
}  // namespace corvel
