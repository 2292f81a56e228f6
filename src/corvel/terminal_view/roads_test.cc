// Each way to a terminal, while somebody types on: what they type runs there, or nowhere.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "corvel/terminal_view/testing/two_servers.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;

// Several tests join this to the text that stands before it, as in "Связь потеряна. " and then
// this, so they also fail when something slips in between.
constexpr char lost[] = "Последний ввод мог не дойти.";

// Both servers count their panes from p1: make, vim and bash are p1 to p3 on the first one, mail
// and irc are p1 and p2 at work. So an id alone doesn't tell which pane was opened; it matters
// whose asked() holds it.
struct Roads : TwoServers {
  /// As people do, letter by letter.
  void type(std::string_view text) {
    // Goes byte by byte, so the text has to be ASCII: a Cyrillic letter would be torn into two
    // presses. A line break goes through enter(), and reaches a terminal as "\r".
    for (char letter : text) {
      if (letter == '\n') {
        enter();
      } else {
        desk.press(std::string(1, letter));
      }
    }
  }
  /// The line to the shown terminal breaks, and its worker looks for another one.
  void break_line() {
    // The loss is waited for before the worker reports it, so the window doesn't hear of a broken
    // line while the connection still counts as whole.
    terminal.worker.connected->connection->mark_lost("the gateway was killed");
    ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(10s));
    // The worker's commands move into the status. That is why the tests look at again.asked() or
    // work.asked() after this, and no longer at asked().
    terminal.worker.events.send(
        {WorkerEvent::Status{"Связь потеряна", std::move(terminal.worker.commands)}});
    desk.settle();
  }
  /// The worker has found it, and brings the terminal back.
  void mend_line() {
    // Needs break_line() first. With the swapped channel `again` speaks where the window already
    // listens for the lost worker, so this has to come before attach().
    std::swap(again.events, terminal.worker.events);
    // The record of what was sent outlives the connection. Without it the new one would know
    // nothing of input that was never confirmed.
    again.connected->resend = terminal.worker.connected->resend;
    again.attach();
    desk.settle();
    arrives(again, "p1", "$ back ", {});
  }
  /// A list comes in its place.
  void end_shell() {
    // The session that is told at the end has no bash any more, but make and vim are still there
    // to be chosen from the list.
    desk.press("ctrl-d", 'D');
    terminal.pane.end(session("Проект[Сборка: make vim]", "u"));
    EXPECT_THAT(desk.seen(), HasSubstr("Session detached"));
    // Takes away what was asked for so far, so that a later asked() tells of nothing but what the
    // test itself has caused.
    asked();
  }
  /// The second server is there again, and the window has connected to it by itself.
  void expect_work_is_back() {
    // The window must have connected `again` through desk.servers by now; nothing here hands it a
    // channel.
    again.attach();
    desk.settle();
    again.tell(session("Работа[: mail | : irc]", "w"));
    desk.settle();
    desk.press("ctrl-shift-o", 'O');
    EXPECT_THAT(desk.seen(), HasSubstr("irc"));
  }

  // The worker that comes after a loss. Its events are empty until a test swaps in those of a lost
  // worker, or the window connects it by itself.
  Worker again;
};

// ---- To another machine ----

TEST_F(Roads, ACommandForOneMachineNeverRunsOnAnother) {
  desk.press("ctrl-shift-o", 'O');
  type("irc\n");
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
  // The terminal for irc has been asked for but hasn't come, so this line has to wait. It is
  // dropped when bash is chosen instead.
  type("make clean\n");  // and nothing happens
  desk.platform->fake_dispatcher->advance(1s);
  EXPECT_THAT(desk.seen(), HasSubstr("Открытие терминала: work · irc…"));
  open();
  desk.click(desk.place_of("bash"));
  EXPECT_THAT(asked(), HasSubstr("<activate p3>"));
  arrives(terminal.worker, "p3", "bash$ ", 2);
  type("ls\n");
  EXPECT_THAT(asked(), EndsWith("ls\r"));
  // A single letter is looked for, so that even one stray key of "make clean" is noticed and not
  // just the whole command.
  EXPECT_EQ(work.asked().find('m'), std::string::npos);
}

TEST_F(Roads, ASilentMachineTakesNoKeysFromAHealthyTerminal) {
  // A step back from make leads over to the other server, to irc, which doesn't answer in this
  // test.
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  type("ls");
  pause();
  open();
  escape();
  EXPECT_THAT(asked(), EndsWith("<activate p1>")) << "its worker may have left it";
  arrives(terminal.worker, "p1", "$ ", 2);
  type("pwd\n");
  EXPECT_THAT(asked(), EndsWith("pwd\r"));

  // One that can't be opened is told of, and Escape leads back.
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  type("ls");
  work.connected->connection->mark_lost("no answer");
  work.events.send({WorkerEvent::Status{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr(std::string("Связь потеряна. ") + lost));
  // The rest of "ls", typed after the loss was told. It belongs to the same line and must not end
  // up in the terminal that Escape leads back to.
  type(" -l\n");
  pause();
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("$"));
  type("x");
  EXPECT_THAT(asked(), EndsWith("x"));
}

TEST_F(Roads, OnceAConnectionIsBackThePaletteOnlyTellsOfWhatWasTyped) {
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  type("ls");
  work.connected->connection->mark_lost("no answer");
  work.events.send({WorkerEvent::Status{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr(std::string("Связь потеряна. ") + lost));
  // Here the second server is the one that comes back, so its channel is swapped and not that of
  // the shown terminal, as mend_line() would do.
  std::swap(again.events, work.events);
  again.attach();
  // The two halves of the message part here: the loss is over, but what was typed during it is
  // still missing.
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Связь потеряна")));
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
}

TEST_F(Roads, EscapeCallsOffWhatTheStatusBarTellsOf) {
  desk.press("ctrl-shift-o", 'O');
  type("irc\n");
  type("make clean\n");
  // Pressed straight after typing, Escape may be meant for the program in irc, and so doesn't call
  // the terminal off.
  escape();
  EXPECT_THAT(asked(), Not(HasSubstr("<activate p1>"))) << "so soon it is the program's";
  desk.platform->fake_dispatcher->advance(13s);
  type("y");
  // The bar now offers Escape by name, and tells that something typed is gone. From here on the
  // key means what the bar says.
  EXPECT_THAT(desk.seen(), HasSubstr(std::string("irc… · Esc — отменить · ") + lost));
  pause();
  escape();
  EXPECT_THAT(asked(), EndsWith("<activate p1>"));
  pause();
  EXPECT_THAT(desk.seen(), Not(HasSubstr("отменить"))) << "they are back, though it takes a while";
  type("pwd");
  pause();
  // Nothing is left to call off, so this Escape is input like the letters before it. Both wait for
  // p1 and reach it in order, as "pwd\x1b".
  escape();
  arrives(terminal.worker, "p1", "$ ", 2);
  EXPECT_THAT(asked(), EndsWith("pwd\x1b"));
  EXPECT_THAT(work.asked(), Not(HasSubstr("make")));
}

TEST_F(Roads, EscapeCallsOffATerminalWhereThereIsNoneToGoBackTo) {
  end_shell();
  pause();
  type("irc\n");
  type("make clean\n");
  pause();
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  // The terminal comes although it was called off. Its arrival must not release the line that was
  // typed for it.
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(work.asked(), Not(HasSubstr("make")));
}

TEST_F(Roads, TheRestOfALineForOneThatNeverCameChoosesNothing) {
  desk.press("ctrl-shift-o", 'O');
  type("irc\n");
  type("cd ");
  work.connected->connection->mark_lost("killed");
  // The server fails for good while "cd " is waiting, and the list takes the place of the
  // terminal.
  work.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  pause();
  // "make" is the rest of "cd make", but it is also the name of a pane in the list. Taken as a
  // search, it would open p1, and "ls" would run there.
  type("make\nls\n");
  EXPECT_EQ(asked(), "");
}

TEST_F(Roads, ThatTheLastServerIsLostIsToldUntilItIsBack) {
  desk.press("ctrl-shift-o", 'O');
  type("irc\n");
  type("ls");
  // The first server goes before the second, so that no other one is left when the status of the
  // second arrives.
  terminal.worker.connected->connection->mark_lost("killed");
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  work.connected->connection->mark_lost("no answer");
  work.events.send({WorkerEvent::Status{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr(std::string("Связь потеряна. ") + lost));
  std::swap(again.events, work.events);
  again.attach();
  desk.settle();
  // Now there is a list to show again. It replaces the message about the connection, but not the
  // one about the lost input.
  again.tell(session("Работа[: mail | : irc]", "w"));
  EXPECT_THAT(desk.seen(), HasSubstr("Работа"));
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Связь потеряна")));
}

TEST_F(Roads, EscapeDropsStepsThatWaitForALostTerminal) {
  // With no worker behind the entry, a new attempt to reach the second server finds nobody. So the
  // lost terminal is the single place to go.
  desk.servers = {{headless::LocalMux{"work"}, nullptr}};
  work.events.send({WorkerEvent::Failed{"There is nowhere else to go"}});
  break_line();
  type("ls");
  // A step with no other terminal to lead to has to wait for the lost one. What is typed after it
  // waits as well.
  desk.press("ctrl-tab", platform::VK_TAB);
  type("make\n");
  pause();
  EXPECT_THAT(desk.seen(), HasSubstr("Открытие терминала… · Esc — отменить"));
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  mend_line();
  // Compared as a whole: a restored terminal gets <129x27> even when nothing was typed for it. So
  // neither "ls" nor "make" has come through, nor the step.
  EXPECT_EQ(again.asked(), "<129x27>");
}

TEST_F(Roads, WhoeverGoesBackToALostTerminalStaysThere) {
  desk.servers = {{headless::LocalMux{"work"}, nullptr}};
  work.events.send({WorkerEvent::Failed{"There is nowhere else to go"}});
  break_line();
  desk.press("ctrl-tab", platform::VK_TAB);
  // Opening the palette and leaving it again gives up the step that was waiting. Otherwise it
  // would lead away as soon as the line is mended.
  open();
  escape();
  type("make\n");
  mend_line();
  EXPECT_EQ(again.asked(), "<129x27>") << "nothing leads on";
}

// ---- The palette ----

TEST_F(Roads, WhereNothingMatchesEscapeLeadsToTheWholeList) {
  open();
  // Both the terminal and the other server are gone, so Escape has nothing to lead back to and
  // clears the search instead.
  terminal.pane.end();
  work.events.send({WorkerEvent::Failed{"gone"}});
  type("make clean");
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Новая сессия")));
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("Новая сессия"));
}

TEST_F(Roads, ThePaletteFollowsATerminalThatComesBehindIt) {
  desk.press("ctrl-shift-o", 'O');
  type("irc\n");
  open();
  // The palette still names the local server, since irc is merely on its way. The name changes
  // once the terminal has come behind it.
  EXPECT_THAT(desk.seen(), HasSubstr("Локально · пул: 3"));
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(desk.seen(), HasSubstr("work · пул: 3")) << "what is new comes from there";
}

TEST_F(Roads, WhatIsTypedAfterEnterInThePaletteIsForThatTerminal) {
  open();
  type("irc\n");
  type("rm -i ");
  // A pause in the middle of a line doesn't split it: both halves are kept and arrive as one
  // command.
  pause();
  type("old\n");
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(work.asked(), EndsWith("rm -i old\r"));
}

TEST_F(Roads, ATerminalThatWasOnlyBeingOpenedLeavesNoQuestionBehind) {
  open();
  type("irc\nls");
  work.connected->connection->mark_lost("no answer");
  work.events.send({WorkerEvent::Status{"Связь потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr(std::string("Связь потеряна. ") + lost));
  // That question is for input a terminal was sent and didn't confirm. Here "ls" was still held
  // back, so there is nothing to ask about.
  EXPECT_THAT(desk.seen(), Not(HasSubstr("не подтверждён")));
  std::swap(again.events, work.events);
  again.attach();
  EXPECT_THAT(desk.seen(), Not(HasSubstr("Связь потеряна")));
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  pause();
  desk.press("down", platform::VK_DOWN);
  EXPECT_THAT(desk.seen(), Not(HasSubstr(lost))) << "they have gone on";
}

TEST_F(Roads, WhoeverChoosesOnBeforeTheFirstHasComeIsThereAtOnce) {
  open();
  type("irc\n");
  open();
  type("bash\n");
  type("make clean\n");
  // The first choice is given up with <drop> as soon as the second is made, so irc can't come
  // later and take the line meant for bash.
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2><drop>"));
  EXPECT_THAT(asked(), HasSubstr("<activate p3>"));
  arrives(terminal.worker, "p3", "bash$ ", 2);
  EXPECT_EQ(asked(), "make clean\r");
}

// ---- A step that leads nowhere ----

TEST_F(Roads, AnAnswerForAPaneThatDoesNotWaitIsForNobody) {
  desk.press("ctrl-shift-n", 'N');
  // The first letter of an answer to a pane that is expected to wait. It is held until the jump is
  // answered.
  type("y");
  EXPECT_THAT(asked(), HasSubstr("<jump"));
  // Answers the jump without naming a pane. So the "y" has no owner, and neither has the "es" that
  // completes it.
  terminal.worker.session.send({SessionEvent::FocusNextWaiting{.request = 1}});
  EXPECT_THAT(desk.seen(), HasSubstr("Других ожидающих панелей нет"));
  type("es\n");
  EXPECT_EQ(asked(), "");
  pause();
  // A pause alone isn't enough for a bare Enter: it would send off whatever the shown terminal has
  // in its line.
  type("\n");
  EXPECT_EQ(asked(), "") << "the line may lack its end";
  pause();
  type("ls\n");
  EXPECT_EQ(asked(), "ls\r");
}

TEST_F(Roads, AHeldKeyRepeatsOnlyWhereItWasPressed) {
  desk.press("x");
  // The last argument marks a repeat of a key that is held down. In the terminal where it was
  // pressed it counts as input, hence "xx".
  desk.press("x", 0, true);
  EXPECT_EQ(asked(), "xx");
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("x", 0, true);
  arrives(work, "p2", "irc", 1);
  // Still the same held key, now that irc is shown. It was pressed elsewhere, so it is dropped
  // both before and after the arrival.
  desk.press("x", 0, true);
  EXPECT_THAT(work.asked(), Not(EndsWith("x")));
}

TEST_F(Roads, TheListThatWasClosedBeforeItCameStaysClosed) {
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("ctrl-shift-o", 'O');
  // Escape takes back the list and not the step, so the line after it is meant for irc and waits
  // for it.
  escape();
  type("echo hi\n");
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(work.asked(), EndsWith("echo hi\r"));

  // The list opens only once the terminal has come. Among several terminals nobody has seen which
  // one Enter would choose.
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("ctrl-shift-o", 'O');
  // An "i" is in vim, mail and irc, so Enter has several to choose from and takes none. "make"
  // then has no terminal, and " clean" after the arrival is part of the same line.
  type("i\nmake\n");
  arrives(work, "p1", "mail", 2);
  type(" clean\n");
  EXPECT_EQ(work.asked(), "<activate p1>");
  EXPECT_THAT(desk.seen(), HasSubstr("vim"));

  // What is typed after that without a look chooses nothing, either.
  desk.press("ctrl-shift-o", 'O');
  type("irc\n");
  EXPECT_EQ(work.asked(), "");
}

TEST_F(Roads, ANameIsFoundThoughTheListHadToWait) {
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("ctrl-shift-o", 'O');
  // Typed while the list waits for irc. One pane is called vim, so the choice is clear even though
  // nobody has seen the list.
  type("vim\nmake\n");
  arrives(work, "p2", "irc", 1);
  type("ls\n");
  EXPECT_THAT(asked(), EndsWith("<activate p2>"));
  arrives(terminal.worker, "p2", "vim", 2);
  // One line was typed before irc came and one after it. Both are kept for vim, in the order of
  // typing.
  EXPECT_EQ(asked(), "make\rls\r");
  EXPECT_THAT(work.asked(), Not(HasSubstr("make")));

  // Its own, too.
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("ctrl-shift-o", 'O');
  type("mak\nx");
  arrives(terminal.worker, "p1", "make", 3);
  EXPECT_THAT(asked(), EndsWith("x"));
}

TEST_F(Roads, ASearchThatHadToWaitIsForWhatStoodThereInTheEnd) {
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("ctrl-shift-o", 'O');
  type("vin");
  // The correction belongs to the search that waits: "vin" becomes "vi", and with the next letter
  // "vim". Replaying the letters without it would find nothing.
  desk.press("backspace");
  type("m\nls\n");
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(asked(), EndsWith("<activate p2>"));
  arrives(terminal.worker, "p2", "vim", 2);
  EXPECT_EQ(asked(), "ls\r");

  // "ma" is both "make" and "mail".
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("ctrl-shift-o", 'O');
  type("mak");
  desk.press("backspace");
  // What is left is "ma", which doesn't settle on one pane. So Enter chooses none, and the command
  // after it is dropped.
  type("\nrm x\n");
  arrives(terminal.worker, "p1", "make", 3);
  EXPECT_THAT(asked(), Not(HasSubstr("rm")));
  EXPECT_THAT(work.asked(), Not(HasSubstr("rm")));
}

TEST_F(Roads, WhileATerminalIsLateAnotherOneIsFound) {
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.platform->fake_dispatcher->advance(1s);
  EXPECT_THAT(desk.seen(), HasSubstr("Открытие терминала"));
  desk.press("ctrl-shift-o", 'O');
  // Once the wait has been told of, the list no longer waits for the terminal: vim is asked for
  // before irc has come.
  type("vim\n");
  EXPECT_THAT(asked(), EndsWith("<activate p2>"));
  type("make\n");
  // The late one has the id p2 as well, but on the other server. It must not be taken for the p2
  // that was chosen last.
  arrives(work, "p2", "irc", 1);
  arrives(terminal.worker, "p2", "vim", 2);
  EXPECT_EQ(asked(), "make\r");
  EXPECT_THAT(work.asked(), Not(HasSubstr("make")));
}

// ---- A line that breaks ----

TEST_F(Roads, AStepLeadsAwayFromALostTerminal) {
  break_line();
  type("ls");
  pause();
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  // The step doesn't wait for the lost terminal. The "ls" that was waiting there is given up,
  // which the next check sees.
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  type("x");
  arrives(work, "p2", "irc", 1);
  EXPECT_EQ(work.asked(), "x") << "what was typed for the other one is for nobody";

  // Back to where the line lacks its end.
  mend_line();
  desk.press("ctrl-tab", platform::VK_TAB);
  arrives(again, "p1", "$ ", 2);
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  again.asked();
  // The "ls" from before the step never reached this line, so an Enter now would run something
  // else than was typed.
  type("y\n");
  EXPECT_EQ(again.asked(), "");
}

TEST_F(Roads, AStepToTheNextTerminalOfALostMachineLeadsToNoOther) {
  break_line();
  // Straight after the break, without the pause that AStepLeadsAwayFromALostTerminal makes. There
  // the same key leads to irc; here it must not take the command to another machine.
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  type("make\n");
  EXPECT_EQ(work.asked(), "");
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
}

TEST_F(Roads, StepsLeadAwayWhereNoNewTerminalCanBeOpened) {
  // Nobody answers for the local server, so a new terminal fails with a message. The window must
  // not get stuck on it.
  desk.servers = {{headless::LocalMux{}, nullptr}};
  terminal.worker.connected->connection->mark_lost("the brain was killed");
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  pause();
  enter();  // a new terminal
  EXPECT_THAT(desk.seen(), HasSubstr("Не запущен"));
  pause();
  desk.press("ctrl-shift-o", 'O');
  EXPECT_THAT(desk.seen(), HasSubstr("irc"));
  escape();
  desk.press("ctrl-tab", platform::VK_TAB);
  EXPECT_THAT(work.asked(), HasSubstr("<activate p1>"));
}

TEST_F(Roads, ABrainThatWasStartedAnewIsToldOf) {
  break_line();
  type("make\n");
  Worker anew("another");
  std::swap(anew.events, terminal.worker.events);
  anew.attach();
  // A copy, because its epoch is raised: by that the list differs from the one that session()
  // builds.
  auto now = std::make_shared<ProjectedSession>(*session("Проект[: make]", "another"));
  ++now->source.epoch;
  anew.session.send(
      {SessionEvent::SessionsListed{"local", now->rows, "It was started again", now}});
  EXPECT_THAT(desk.seen(), HasSubstr("It was started again"));
  // The same list once more, without the message. The notice and the lost "make" must both outlast
  // it.
  anew.tell(now);
  EXPECT_THAT(desk.seen(), HasSubstr("It was started again"));
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  pause();
  type("irc\n");
  EXPECT_EQ(work.asked(), "") << "whoever comes back may not look";
  // No name is typed again: the next Enter alone opens irc, now that another key lies between it
  // and the blind one.
  desk.press("ctrl-,", platform::VK_OEM_COMMA);
  enter();
  EXPECT_THAT(work.asked(), EndsWith("<activate p2>")) << "and now they do";

  // There is no terminal to go back to. So Escape leaves the list in front, and calls off the
  // terminal that was on its way.
  type("rm -r ");
  open();
  escape();
  type("vim\n");
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  // The terminal comes after all. Had either half been kept, "rm -r vim" might run here, put
  // together from two lines.
  arrives(work, "p2", "irc", 1);
  EXPECT_EQ(work.asked(), "");
}

TEST_F(Roads, AClickIntoAListThatCameByItselfWaitsUntilItCanBeRead) {
  end_shell();
  // The same point serves all three clicks, so what differs between them is the moment and not the
  // target.
  const vantor::Point mail = desk.place_of("mail");
  desk.click(mail);
  EXPECT_EQ(work.asked(), "") << "it was for the terminal";
  desk.system->set_active(false);
  pause();
  desk.system->set_active(true);
  desk.click(mail);
  EXPECT_EQ(work.asked(), "") << "it was for the window";
  pause();
  desk.click(mail);
  EXPECT_THAT(work.asked(), HasSubstr("<activate p1>"));
}

TEST_F(Roads, WhoeverHasEndedTheirShellMayClickOnAButtonAtOnce) {
  end_shell();
  // Entries of the list ignore an early click, but this button isn't an entry, and no pause is
  // needed.
  desk.click(desk.place_of("Диктовка"));
  EXPECT_THAT(desk.seen(), HasSubstr("Вкл."));
}

TEST_F(Roads, TheListOfPanesLeadsAwayFromALostTerminal) {
  break_line();
  desk.press("ctrl-shift-o", 'O');
  type("irc\n");
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
}

TEST_F(Roads, TheOthersAreThereWhenABrainOfThisMachineHasDied) {
  terminal.worker.connected->connection->mark_lost("the brain was killed");
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  pause();
  desk.press("ctrl-shift-o", 'O');
  EXPECT_THAT(desk.seen(), HasSubstr("irc"));
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr("Связь с локальным mux потеряна"));
  desk.press("ctrl-tab", platform::VK_TAB);
  EXPECT_THAT(work.asked(), HasSubstr("<activate p1>"));
  // From now on a worker stands ready for the local server. The window connects it while mail is
  // shown, and its panes join the list again.
  desk.servers = {{headless::LocalMux{}, &again}};
  arrives(work, "p1", "mail", 1);
  type("x");
  EXPECT_THAT(work.asked(), EndsWith("x"));
  again.attach();
  desk.settle();
  again.tell(session("Проект[Сборка: make vim]", "u"));
  desk.settle();
  desk.press("ctrl-shift-o", 'O');
  EXPECT_THAT(desk.seen(), HasSubstr("vim")) << "it was only upgraded";
}

TEST_F(Roads, ABrainThatIsUpgradedUnderTheTerminalAsksNothing) {
  // The brain says that it is being upgraded while the connection still stands; after shut_down()
  // there would be no line to say it on.
  terminal.worker.brain.send(mux_proto::connection_stream, mux_proto::StreamEnd{2, "upgrade"});
  terminal.worker.brain.await_reader();
  terminal.worker.connected->connection->shut_down();
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  // The window tries to go back by itself, but no brain answers in this test.
  EXPECT_TRUE(sees_soon(desk, "Не удалось восстановить прежний терминал"));
}

TEST_F(Roads, ABrainThatWasUpgradedBehindTheTerminalIsThereAgain) {
  // Set before the failure is sent, because the window looks for the server as soon as it hears of
  // the loss.
  desk.servers = {{headless::LocalMux{"work"}, &again}};
  work.connected->connection->mark_lost("upgrade");
  work.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  desk.settle();
  expect_work_is_back();
}

TEST_F(Roads, ABrainThatIsUpgradedWhileThePaletteIsOpenIsListedAgain) {
  desk.servers = {{headless::LocalMux{}, &again}};
  open();
  terminal.worker.connected->connection->mark_lost("upgrade");
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  desk.settle();
  // The window fills these events when it connects. Without them attach() has nobody to report to,
  // so the test stops here.
  ASSERT_TRUE(again.events) << "nobody connects it";
  again.attach();
  desk.settle();
  again.tell(session("Проект[Сборка: make vim]", "u"));
  EXPECT_THAT(desk.seen(), HasSubstr("vim"));
}

TEST_F(Roads, AnOpenPaletteFindsABrainThatIsStartedAgainLater) {
  desk.servers = {{headless::LocalMux{}, nullptr}};
  open();
  terminal.worker.connected->connection->mark_lost("killed");
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  desk.settle();
  // Tries that fail for 20 seconds don't end the search: the server that appears afterwards is
  // found within 8 more.
  desk.platform->fake_dispatcher->advance(20s);
  ASSERT_FALSE(again.events);
  desk.servers = {{headless::LocalMux{}, &again}};
  desk.platform->fake_dispatcher->advance(8s);
  ASSERT_TRUE(again.events) << "nobody connects it";
}

TEST_F(Roads, AnOpenPaletteFindsABrainThatIsStartedForTheFirstTime) {
  open();
  desk.settle();
  // A server that wasn't known before and hasn't been lost, so nothing but the open palette makes
  // the window look for it.
  desk.servers = {{headless::LocalMux{"none"}, &again}};
  desk.platform->fake_dispatcher->advance(8s);
  ASSERT_TRUE(again.events) << "nobody connects it";
}

TEST_F(Roads, ABrainThatIsStartedAgainLaterIsFoundByItself) {
  desk.servers = {{headless::LocalMux{"work"}, nullptr}};
  open();
  work.connected->connection->mark_lost("killed");
  work.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  desk.settle();
  // The palette is closed again, yet the window keeps looking for the server it has lost.
  escape();
  desk.platform->fake_dispatcher->advance(20s);
  desk.servers = {{headless::LocalMux{"work"}, &again}};
  desk.platform->fake_dispatcher->advance(8s);
  expect_work_is_back();
}

TEST_F(Roads, NothingFollowsWhatTheBrainNeverConfirmed) {
  // Stands for input that was sent and not confirmed. It ends with the marker that closes a
  // bracketed paste, and mend_line() hands the record on to `again`.
  terminal.worker.connected->resend->record("p1", 1, "the end of a paste\x1b[201~", {});
  type("x");
  break_line();
  type("y\n");
  mend_line();
  EXPECT_THAT(desk.seen(), HasSubstr("$ back")) << "a terminal that is back is shown";
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  EXPECT_THAT(desk.seen(), HasSubstr("нажмите Ctrl+C"));
  type("z\n");
  // Neither "x", "y" nor "z" is sent after the missing piece, and no Enter either. Typing counts
  // again after the pause.
  EXPECT_EQ(again.asked(), "<129x27>");
  pause();
  type("ls\n");
  EXPECT_EQ(again.asked(), "ls\r");
  EXPECT_THAT(desk.seen(), Not(HasSubstr(lost)));
}

TEST_F(Roads, APastedLineBreakDoesNotRunALineThatLacksSomething) {
  auto paste = [&](const char* text) {
    desk.platform->clipboard = vantor::ClipboardItem::from_text(text);
    // The number changes with the text, and the key is released at the end, so that each call is a
    // paste of its own.
    ++desk.platform->clipboard_number;
    desk.press("ctrl-v", 'V');
    desk.release("v", 'V');
  };
  terminal.worker.connected->resend->record("p1", 1, "rm -r ", {});
  break_line();
  mend_line();
  type("old");
  pause();
  again.asked();
  paste("er");
  EXPECT_EQ(again.asked(), "er");
  // The whole paste is refused, "ls" included, and not just its line break: the line may lack "rm
  // -r ", and the break would run what is left of it. "er" could pass, since it runs nothing.
  paste("\nls");
  EXPECT_EQ(again.asked(), "");
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  pause();
  paste("\nls");
  EXPECT_EQ(again.asked(), "\rls") << "they have read it";
}

TEST_F(Roads, AllThatWasTypedWaitsWhereNothingIsMissing) {
  type("l");
  break_line();
  type("s");
  EXPECT_THAT(desk.seen(), Not(HasSubstr(lost)));
  type("\n");
  mend_line();
  // The "l" was typed before the break, the rest during it. With no gap in between, the new
  // connection gets all of it in order.
  EXPECT_THAT(again.asked(), HasSubstr("ls\r"));
}

TEST_F(Roads, TheFocusIsNoTyping) {
  // Switches on the reports of focus. From then on the terminal is sent "\x1b[O" when the window
  // loses it.
  terminal.pane.print("\x1b[?1004h");
  desk.settle();
  desk.system->set_active(false);
  EXPECT_EQ(asked(), "\x1b[O");
  terminal.worker.connected->connection->mark_lost("the gateway was killed");
  // The report of the returning focus falls into the broken line. It isn't counted as lost input,
  // nor sent once the line is mended.
  desk.system->set_active(true);
  break_line();
  mend_line();
  EXPECT_THAT(desk.seen(), Not(HasSubstr(lost)));
  EXPECT_EQ(again.asked(), "<129x27>") << "it would be wrong by now";
}

TEST_F(Roads, ATerminalThatIsBackBehindThePaletteTakesNoKeys) {
  open();
  break_line();
  type("ma");
  mend_line();
  // The search goes on where it was, "ma" and "il" making "mail", although the terminal has come
  // back in between.
  type("il");
  EXPECT_THAT(desk.seen(), HasSubstr("mail"));
  EXPECT_EQ(again.asked(), "<129x27>");
}

TEST_F(Roads, WhoeverIsBackFromThePaletteStepsOnWithoutAPause) {
  open();
  break_line();
  escape();
  mend_line();
  // Nothing was typed while the line was broken, so nothing is missing and the first command runs
  // without a pause.
  type("ls\n");
  EXPECT_THAT(again.asked(), EndsWith("ls\r"));
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  type("make\n");
  EXPECT_EQ(again.asked(), "");
  EXPECT_THAT(work.asked(), HasSubstr("<activate p2>"));
}

TEST_F(Roads, WhoeverLeavesATerminalDoesNotCareForItsConnection) {
  open();
  type("irc\n");
  type("ls\n");
  // The terminal that breaks is the one being left. The line that waits for irc has nothing to do
  // with it and is kept.
  break_line();
  arrives(work, "p2", "irc", 1);
  EXPECT_THAT(work.asked(), EndsWith("ls\r"));
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  EXPECT_THAT(work.asked(), HasSubstr("<jump")) << "nor do steps";
}

TEST_F(Roads, AServerThatComesChangesNothingOfWhatIsSelected) {
  desk.press("ctrl-shift-o", 'O');
  type("irc\n");
  arrives(work, "p2", "irc", 1);
  break_line();
  open();
  pause();
  type("ma");  // finds only "mail" now, and "make" first once its server is back
  work.asked();
  // Less than mend_line() does: the server comes back with its panes, but no terminal arrives.
  std::swap(again.events, terminal.worker.events);
  again.attach();
  desk.settle();
  type("\n");
  // "make" may stand first by now, but Enter opens mail, which was selected when they last looked.
  EXPECT_THAT(work.asked(), HasSubstr("<activate p1>"));
}

TEST_F(Roads, ThePaletteThatIsBackGoesOnTellingOfWhatWasTyped) {
  open();
  for (int i = 0; i < 2; ++i) desk.press("tab", platform::VK_TAB);
  enter();
  EXPECT_EQ(asked(), "<manage 1>") << "a tab";
  type("ls\n");
  // The session tells of the end first, and then its worker.
  terminal.worker.session.send(
      {SessionEvent::SessionsListed{"local", {}, "Connection lost", nullptr}});
  EXPECT_THAT(desk.seen(), HasSubstr("Последний"));
  break_line();
  EXPECT_THAT(desk.seen(), HasSubstr("Связь потеряна"));
  EXPECT_THAT(desk.seen(), HasSubstr("Последний"));
}

TEST_F(Roads, AStepFromAShellThatHasEndedChoosesNothing) {
  end_shell();
  desk.press("ctrl-tab", platform::VK_TAB);
  type("vim\nls\n");
  EXPECT_EQ(asked(), "");
  // Had "vim" been taken as a search, make would have been filtered out of the list.
  EXPECT_THAT(desk.seen(), HasSubstr("make")) << "nothing is looked for";
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  pause();
  type("vim\n");
  EXPECT_EQ(asked(), "<activate p2>");
}

TEST_F(Roads, AnInputMethodNeedsSeveralKeysForAName) {
  end_shell();
  auto look_for_vim = [&] {
    vantor::TextInputHandler& input = *desk.system->input_handler;
    for (const char* text : {"v", "vi", "vim"}) {
      input.set_composition(std::nullopt, text, std::nullopt);
      // Three steps of 300 ms make 0.9 seconds without a key press. That time is spent composing,
      // and must not pass for a look at the list.
      desk.platform->fake_dispatcher->advance(300ms);
    }
    input.insert_text(std::nullopt, "vim");
    enter();
  };
  look_for_vim();
  EXPECT_EQ(asked(), "") << "they haven't looked up yet";
  pause();
  look_for_vim();
  EXPECT_EQ(asked(), "<activate p2>");
}

TEST_F(Roads, WhoeverWaitsForALostTerminalInVainReadsWhatElseIsLost) {
  terminal.worker.connected->connection->mark_lost("killed");
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(10s));
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  pause();
  desk.press("ctrl-tab", platform::VK_TAB);
  type("make\n");
  open();
  escape();
  // The window gives up after a while of its own, so the message is waited for. It has to leave
  // room for the "make" that was lost with the step.
  ASSERT_TRUE(sees_soon(desk, "Не удалось восстановить прежний терминал"));
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
}

TEST_F(Roads, WhoeverWaitedForALostTerminalInVainChoosesAnotherOneAtOnce) {
  terminal.worker.connected->connection->mark_lost("killed");
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(10s));
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  pause();
  escape();
  ASSERT_TRUE(sees_soon(desk, "Не удалось восстановить прежний терминал"));
  pause();
  // Nothing was typed for the terminal that didn't return, so one pause is enough for a name to
  // count as a choice.
  type("irc\n");
  EXPECT_THAT(work.asked(), EndsWith("<activate p2>"));
}

TEST_F(Roads, ALineForATerminalThatDoesNotComeBackChoosesNone) {
  // The attempt to restore the terminal gets a worker, so the test decides when it fails, and
  // "make" can be typed before that.
  desk.restored = &again;
  terminal.worker.connected->connection->mark_lost("killed");
  ASSERT_TRUE(terminal.worker.connected->connection->wait_lost(10s));
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  pause();
  escape();
  pause();
  type("make\n");
  again.events.send({WorkerEvent::Failed{"gone"}});
  pause();
  // "make" was lost with the attempt. So this may still be meant for that terminal, and even after
  // the pause it opens nothing.
  type("irc\n");
  EXPECT_THAT(work.asked(), Not(HasSubstr("<activate")));
}

TEST_F(Roads, WhoLosesASecondServerOnTheWayGoesOnInTheFirstTerminal) {
  break_line();
  pause();
  desk.press("ctrl-tab", platform::VK_TAB);
  type("ls\n");
  work.connected->connection->mark_lost("no answer");
  ASSERT_TRUE(work.connected->connection->wait_lost(10s));
  work.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  pause();
  // Leads back from the second server to the first terminal, which is still broken. "pwd" waits
  // for it, while the "ls" for the other one is gone.
  escape();
  pause();
  type("pwd\n");
  mend_line();
  type("date\n");
  EXPECT_THAT(again.asked(), EndsWith("pwd\rdate\r"));
}

TEST_F(Roads, WhoeverComesBackToAListReadsWhyTheirEnterDoesNothing) {
  desk.system->set_active(false);
  end_shell();
  pause();
  desk.system->set_active(true);
  pause();
  type("vim");  // they may mean the terminal
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  pause();
  // The first "vim" wasn't kept as a search, or the two together would match nothing.
  type("vim");
  EXPECT_THAT(desk.seen(), Not(HasSubstr(lost)));
  // Typing has hidden the notice, so this Enter brings it back instead of doing nothing in
  // silence. The one after the next pause chooses.
  enter();
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  EXPECT_EQ(asked(), "");
  pause();
  enter();
  EXPECT_EQ(asked(), "<activate p2>");
}

TEST_F(Roads, WhoeverCallsAChoiceOffReadsThatTheirLineIsLost) {
  open();
  type("irc\n");
  type("ls\n");
  open();
  escape();
  EXPECT_THAT(desk.seen(), HasSubstr(lost));
  arrives(terminal.worker, "p1", "$ ", 2);
  // The lost "ls" was meant for irc. The line in this terminal is whole, so the next command runs
  // at once.
  type("pwd\n");
  EXPECT_THAT(asked(), EndsWith("pwd\r")) << "nothing is missing here";
}

}  // namespace
}  // namespace corvel
