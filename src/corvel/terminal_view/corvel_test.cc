// Stories of somebody who works in the terminal view. The test plays the user, and the worker of
// the connection; the window exists only on paper.
#include "corvel/terminal_view/corvel.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/servers/pool_file.h"
#include "headless/mux/testing/scripted_brain.h"
#include "headless/session/snapshot.h"
#include "headless/terminal/terminal_text.h"
#include "platform/desktop/keyboard.h"
#include "testing/temp_folder.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using headless::GlassPane;
using headless::WakeSignal;

/// A brain, and the worker that leads there, as the window meets them.
struct Worker {
  Worker() {
    brain.say_hello();
    auto mirror = std::make_shared<headless::SessionMirror>();
    mirror->store(std::make_shared<headless::DecodedSnapshot>(headless::DecodedSnapshot{
        .panes = {std::make_shared<headless::PaneInfo>(headless::PaneInfo{.pane_id = "p1"})}}));
    connected = std::make_shared<ConnectedBrain>(
        ConnectedBrain{.target = {headless::TerminalTarget::Local{}},
                       .key = "local",
                       .epoch = 1,
                       .connection = brain.connect(),
                       .session = std::move(mirror)});
  }

  WorkerHandle start() {
    auto [sender, receiver] = base::channel<WorkerEvent>(base::unbounded);
    events = std::move(sender);
    return {std::make_shared<WorkerState>(), std::move(receiver)};
  }
  void attach() {
    auto [command_sender, command_receiver] = base::channel<FarCommand>(base::unbounded);
    auto [session_sender, session_receiver] = base::channel<SessionEvent>(base::unbounded);
    commands = std::move(command_receiver);
    session = std::move(session_sender);
    events.send({WorkerEvent::Attached{"local", "Локально", "wss:local:main", connected,
                                       std::move(command_sender), std::move(session_receiver)}});
  }

  ResumeBinding binding(std::string pane = "p1") const {
    const auto& hello = connected->connection->server_hello();
    return {.source = headless::LocalMux{},
            .pinned = true,
            .instance = hello.instance,
            .uuid = hello.instance_uuid,
            .boot = hello.boot_id,
            .pane = std::move(pane)};
  }

  /// What the window asked for since the last time, a word for each.
  std::string asked() {
    std::string text;
    while (auto command = commands.try_recv()) {
      std::string word = std::visit(
          []<class C>(const C& what) -> std::string {
            if constexpr (std::is_same_v<C, FarCommand::Input>) return what.bytes;
            if constexpr (std::is_same_v<C, FarCommand::Resize>)
              return fmt::format("<{}x{}>", what.size.cols, what.size.rows);
            if constexpr (std::is_same_v<C, FarCommand::Attach>) return "<new>";
            if constexpr (std::is_same_v<C, FarCommand::Jump>)
              return fmt::format("<jump {}>", static_cast<int>(what.to));
            if constexpr (std::is_same_v<C, FarCommand::SwitchSession>)
              return fmt::format("<walk {}>", what.step);
            if constexpr (std::is_same_v<C, FarCommand::Receipt>)
              return fmt::format("<seen {}>", what.stamp);
            return "<other>";
          },
          command->what);
      text += word;
    }
    return text;
  }

  headless::ScriptedBrain brain;
  std::shared_ptr<ConnectedBrain> connected;
  base::Sender<WorkerEvent> events;
  base::Receiver<FarCommand> commands;
  base::Sender<SessionEvent> session;
};

/// A pane of that brain, as large as the window wants it. Each is attached once.
struct Pane {
  static constexpr int columns = 129, rows = 27;

  Pane(Worker& worker, std::string id, std::string_view screen)
      : worker(worker), id(std::move(id)) {
    glass->set_stream(worker.connected->connection, 2);
    glass->apply_output(mux_proto::Snapshot{.cols = columns, .rows = rows, .bytes = screen});
    glass->start_publishing();
  }

  void open(std::optional<uint64_t> request = {}) {
    worker.session.send({SessionEvent::TerminalOpened{
        request, ProjectedRow{.instance_uuid = "u", .pane_id = id, .title = title}, epoch, glass,
        wake, worker.connected}});
  }
  void print(std::string_view bytes) {
    glass->apply_output(mux_proto::Output{.offset = written, .bytes = bytes});
    written += bytes.size();
  }

  Worker& worker;
  const std::string id;
  std::string title = "shell " + id;
  uint64_t epoch = 1;
  uint64_t written = 0;
  std::shared_ptr<WakeSignal> wake = std::make_shared<WakeSignal>([this] {
    worker.session.send({SessionEvent::TerminalChanged{}});
    return true;
  });
  std::shared_ptr<GlassPane> glass = std::make_shared<GlassPane>(
      headless::PaneIdentity{{worker.connected->target}, id, epoch}, columns, rows, wake);
};

struct Desk {
  explicit Desk(std::optional<RememberedTerminal> remembered = {}) {
    EXPECT_TRUE(add_to_pool(folder.path(), {headless::LocalMux{}, ""}));
    install_appearance_and_keys(*app, folder.path());
    vantor::WindowOptions options{.bounds = vantor::WindowBounds{.bounds = {{0, 0}, {940, 600}}}};
    auto opened = open_window(*app, options, [&](vantor::Window& window, vantor::App& app) {
      return app.create_entity<Corvel>(window,
                                       Corvel::Start{.config_dir = folder.path(),
                                                     .profile = take_start_locks(folder.path()),
                                                     .remembered = std::move(remembered)});
    });
    EXPECT_TRUE(opened);
    system = platform->windows[0];
  }

  /// Lets everything arrive, and draws what has changed.
  void settle() {
    for (int i = 0; i < 3; ++i) {
      platform->fake_dispatcher->advance(20ms);
      system->request_frame();
    }
  }
  std::string seen() {
    settle();
    return describe(*system->last_scene, *system->atlas);
  }

  /// A key with the code that the system gives it.
  void press(std::string_view keystroke, uint32_t code = 0, bool is_held = false) {
    vantor::Keystroke key = vantor::Keystroke::parse(keystroke).value();
    auto kind = code ? vantor::PlatformKey::Kind::VirtualKey : vantor::PlatformKey::Kind::None;
    vantor::PlatformKeyScope scope({kind, code, key.modifiers});
    if (system->input(vantor::KeyPress{.keystroke = key, .is_held = is_held}).propagate &&
        key.key.size() == 1 && !key.modifiers.any())
      type(key.key);
  }
  void release(std::string_view keystroke, uint32_t code = 0) {
    vantor::Keystroke key = vantor::Keystroke::parse(keystroke).value();
    vantor::PlatformKeyScope scope({vantor::PlatformKey::Kind::VirtualKey, code, {}});
    system->input(vantor::KeyRelease{.keystroke = key});
  }
  void type(std::string_view text) {
    settle();
    ASSERT_TRUE(system->input_handler);
    system->input_handler->insert_text(std::nullopt, text);
  }

  testing::TempFolder folder;
  std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app = vantor::App::create(platform);
  std::shared_ptr<vantor::FakeWindowState> system;
};

using ::testing::HasSubstr;
using ::testing::Not;

TEST(Corvel, ComesBackToTheTerminalThatWasLeft) {
  Worker worker;
  Desk desk(RememberedTerminal{worker.binding(), worker.start()});
  desk.settle();
  EXPECT_EQ(desk.system->title, "");
  worker.attach();
  desk.settle();
  EXPECT_EQ(worker.asked(), "");

  Pane pane(worker, "p1", "user@host:~$ ");
  pane.title = "not yet named";
  pane.open();
  pane.title = "shell p1";
  pane.open();
  EXPECT_THAT(desk.seen(), HasSubstr("user@host:~$"));
  EXPECT_EQ(desk.system->title, "Локально · shell p1 — ondrel-corvel");
  // It was the right one, so now it gets the window's size.
  EXPECT_THAT(worker.asked(), ::testing::MatchesRegex("<[0-9]+x[0-9]+>"));
  desk.platform->fake_dispatcher->advance(20s);
  EXPECT_THAT(desk.seen(), HasSubstr("user@host:~$"));
}

/// A window with a terminal that somebody works in.
struct Terminal {
  Terminal() {
    worker.attach();
    desk.settle();
    pane.open();
    desk.settle();
    worker.asked();
  }

  Worker worker;
  Desk desk{RememberedTerminal{worker.binding(), worker.start()}};
  Pane pane{worker, "p1", "$ "};
};

TEST(Corvel, KeysAndTextReachTheProgramInTheirOrder) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  for (char letter : std::string_view("ls")) desk.press(std::string(1, letter));
  desk.press("enter", platform::VK_RETURN);
  desk.press("up", platform::VK_UP);
  desk.press("ctrl-c", 'C');
  desk.press("ctrl-с", 'C');  // the Cyrillic letter of the same key
  desk.press("alt-v", 'V');   // the window's own
  EXPECT_EQ(terminal.worker.asked(), "ls\r\x1b[A\x03\x03");

  terminal.pane.print("ls\r\nnotes.txt\r\n$ ");
  EXPECT_THAT(desk.seen(), HasSubstr("notes.txt"));
  terminal.pane.print("\x1b[?1h");  // application cursor keys
  desk.press("up", platform::VK_UP);
  EXPECT_EQ(terminal.worker.asked(), "\x1bOA");
}

TEST(Corvel, WhatIsComposedStandsAtTheCaretUntilItIsTyped) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  desk.system->input_handler->set_composition(std::nullopt, "nihon", std::nullopt);
  EXPECT_THAT(desk.seen(), HasSubstr("nihon"));
  EXPECT_EQ(desk.system->input_handler->composition(), (vantor::Utf16Range{0, 5}));
  desk.press("enter", platform::VK_RETURN);  // for the input method
  EXPECT_EQ(terminal.worker.asked(), "");
  desk.type("日本");
  EXPECT_THAT(desk.seen(), Not(HasSubstr("nihon")));
  EXPECT_EQ(terminal.worker.asked(), "日本");
}

TEST(Corvel, APasteCannotEndItselfAndRunCommands) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  desk.platform->clipboard = vantor::ClipboardItem::from_text("one\r\ntwo\x1b[201~\trm\n");
  desk.press("ctrl-v", 'V');
  EXPECT_EQ(terminal.worker.asked(), "one\rtwo[201~\trm\r");
  desk.press("ctrl-v", 'V', true);
  desk.press("ctrl-м", 'V');
  EXPECT_EQ(terminal.worker.asked(), "") << "the key is still down";

  desk.release("v", 'V');
  terminal.pane.print("\x1b[?2004h");
  desk.press("ctrl-м", 'V');
  EXPECT_EQ(terminal.worker.asked(), "\x1b[200~one\ntwo[201~\trm\n\x1b[201~");
}

TEST(Corvel, WhatIsSelectedIsCopied) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  const std::string row(Pane::columns - 2, 'a');
  terminal.pane.print(row + "bcd");  // goes on in the second row
  desk.settle();
  auto drag = [&](vantor::Point from, vantor::Point to) {
    desk.system->input(vantor::ButtonPress{.position = from});
    desk.system->input(
        vantor::PointerMove{.position = to, .pressed_button = vantor::MouseButton::Left});
    desk.system->input(vantor::ButtonRelease{.position = to});
  };
  drag({20, 30}, {918, 30});
  ASSERT_TRUE(desk.platform->clipboard);
  EXPECT_EQ(desk.platform->clipboard->text(), "$ " + row);

  desk.platform->clipboard.reset();
  desk.press("ctrl-shift-c", 'C');
  EXPECT_EQ(desk.platform->clipboard->text(), "$ " + row);
  terminal.pane.print("\x1b[2J");
  desk.settle();
  desk.platform->clipboard.reset();
  desk.press("ctrl-shift-c", 'C');
  EXPECT_FALSE(desk.platform->clipboard) << "the selected text is gone";
  EXPECT_EQ(terminal.worker.asked(), "") << "and nothing was interrupted";
}

TEST(Corvel, AProgramCopies) {
  Terminal terminal;
  terminal.pane.print("\x1b]52;c;Y29waWVk\x07");
  terminal.desk.settle();
  ASSERT_TRUE(terminal.desk.platform->clipboard);
  EXPECT_EQ(terminal.desk.platform->clipboard->text(), "copied");

  // A pane that comes back to the window has nothing to say about what was copied since.
  Pane other(terminal.worker, "p2", "% ");
  other.print("\x1b]52;c;Y29waWVk\x07");
  terminal.desk.app->write_to_clipboard(vantor::ClipboardItem::from_text("the user's own"));
  terminal.desk.press("ctrl-tab", platform::VK_TAB);
  other.epoch = 2;
  other.open(1);
  terminal.desk.settle();
  other.print("x");
  terminal.desk.settle();
  EXPECT_EQ(terminal.desk.platform->clipboard->text(), "the user's own");
}

TEST(Corvel, TheTerminalFollowsTheSizeOfTheWindowAndOfTheFont) {
  Terminal terminal;
  terminal.desk.system->resize({500, 400});
  terminal.desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "<66x17>");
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
  EXPECT_EQ(terminal.worker.asked(), "a<jump 0>");

  Pane next(terminal.worker, "p2", "% ");
  next.epoch = 2;
  next.open(1);
  EXPECT_THAT(desk.seen(), HasSubstr("%"));
  EXPECT_EQ(terminal.worker.asked(), "b\r");
  EXPECT_EQ(desk.system->title, "Локально · shell p2 — ondrel-corvel");

  // Two steps forwards and one back, while the first is under way, are none.
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.press("ctrl-tab", platform::VK_TAB);
  desk.press("ctrl-shift-tab", platform::VK_TAB);
  desk.press("ctrl-tab", platform::VK_TAB);
  EXPECT_EQ(terminal.worker.asked(), "<jump 0>");
  next.epoch = 3;
  next.open(2);
  desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "<walk 2>");

  // What was meant for a pane that doesn't come is for nobody.
  desk.press("x");
  terminal.worker.session.send({SessionEvent::PaneFailed{"gone", 3}});
  EXPECT_THAT(desk.seen(), HasSubstr("gone"));
  desk.platform->fake_dispatcher->advance(1s);
  desk.press("escape", platform::VK_ESCAPE);
  EXPECT_THAT(desk.seen(), HasSubstr("%"));
  EXPECT_EQ(terminal.worker.asked(), "");
}

TEST(Corvel, WhereNoOtherPaneWaitsTypingGoesOnHere) {
  Terminal terminal;
  terminal.desk.press("ctrl-shift-n", 'N');
  terminal.desk.press("a");
  EXPECT_THAT(terminal.worker.asked(), ::testing::StartsWith("<jump"));
  terminal.worker.session.send({SessionEvent::FocusNextWaiting{.request = 1}});
  terminal.desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "a");
}

TEST(Corvel, AfterTheOnlyShellHasEndedEnterOpensAnother) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  terminal.pane.glass->set_end("exited");
  terminal.worker.session.send(
      {SessionEvent::SessionsListed{"local", {}, "Session detached: exited", nullptr}});
  EXPECT_THAT(desk.seen(), HasSubstr("Session detached: exited"));
  desk.press("escape", platform::VK_ESCAPE);
  EXPECT_THAT(desk.seen(), HasSubstr("Session detached: exited")) << "there is no way back";

  desk.press("enter", platform::VK_RETURN);
  desk.press("enter", platform::VK_RETURN, true);
  desk.type("ls");
  desk.release("enter", platform::VK_RETURN);
  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(terminal.worker.asked(), "<new>");
  Pane fresh(terminal.worker, "p9", "new$ ");
  fresh.open();
  EXPECT_THAT(desk.seen(), HasSubstr("new$"));
  EXPECT_EQ(terminal.worker.asked(), "ls\r");
}

TEST(Corvel, WhatWasTypedForTheOldTerminalDoesNotOpenAnother) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  auto call_last_command = [&] {
    desk.press("up", platform::VK_UP);
    desk.press("enter", platform::VK_RETURN);
  };
  call_last_command();
  EXPECT_EQ(terminal.worker.asked(), "\x1b[A\r");
  terminal.pane.glass->set_end("exited");
  terminal.worker.session.send(
      {SessionEvent::SessionsListed{"local", {}, "Session detached: exited", nullptr}});
  EXPECT_THAT(desk.seen(), HasSubstr("Session detached: exited"));
  call_last_command();
  call_last_command();
  EXPECT_EQ(terminal.worker.asked(), "");
  desk.platform->fake_dispatcher->advance(1s);
  desk.press("enter", platform::VK_RETURN);
  EXPECT_EQ(terminal.worker.asked(), "<new>");
}

TEST(Corvel, TypingTakesTheSizeBackFromAnotherClient) {
  Terminal terminal;
  terminal.desk.press("a");
  EXPECT_EQ(terminal.worker.asked(), "a");
  terminal.pane.glass->apply_output(mux_proto::Resized{.cols = 80, .rows = 50});
  terminal.desk.press("b");
  EXPECT_EQ(terminal.worker.asked(), "<129x27>b");
}

TEST(Corvel, ALostConnectionIsOpenedAgain) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  terminal.worker.connected->connection->mark_lost("the brain was killed");
  desk.press("x");
  terminal.worker.events.send({WorkerEvent::Failed{"Связь с локальным mux потеряна"}});
  EXPECT_THAT(desk.seen(), HasSubstr("Связь с локальным mux потеряна"));
  desk.platform->fake_dispatcher->advance(1s);

  // Nothing answers under this name, which is tried on a thread of its own.
  desk.press("enter", platform::VK_RETURN);
  auto deadline = std::chrono::steady_clock::now() + 10s;
  while (desk.seen().find("Не запущен") == std::string::npos) {
    ASSERT_LT(std::chrono::steady_clock::now(), deadline) << desk.seen();
    std::this_thread::sleep_for(1ms);
  }
}

TEST(Corvel, ATerminalThatIsNotTheOneThatWasLeftIsNotShown) {
  Worker worker;
  Desk desk(RememberedTerminal{worker.binding("gone"), worker.start()});
  desk.settle();
  worker.attach();
  EXPECT_THAT(desk.seen(), HasSubstr("Не удалось восстановить прежний терминал."));

  Worker silent;
  Desk waiting(RememberedTerminal{silent.binding(), silent.start()});
  EXPECT_THAT(waiting.seen(), HasSubstr("Возвращаемся в терминал…"));
  waiting.platform->fake_dispatcher->advance(15s);
  EXPECT_THAT(waiting.seen(), HasSubstr("Не удалось восстановить прежний терминал."));
}

TEST(Corvel, ThePaneThatIsShownIsTheOneToComeBackTo) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  auto remembered = [&] {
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
}

TEST(Corvel, AWindowWithoutATerminalAsksForOne) {
  Desk desk;
  EXPECT_THAT(desk.seen(), HasSubstr("Новый терминал"));
  EXPECT_FALSE(desk.system->input_handler);
}

TEST(Corvel, TheWheelScrollsTheHistoryAndTypingComesBack) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  for (int i = 0; i < 60; ++i) terminal.pane.print(fmt::format("line{}\r\n", i));
  EXPECT_THAT(desk.seen(), Not(HasSubstr("line20")));
  desk.system->input(vantor::WheelScroll{.position = {100, 100},
                                         .delta = {vantor::ScrollDelta::Unit::Lines, {0, 25}}});
  EXPECT_THAT(desk.seen(), HasSubstr("line20"));
  desk.press("x");
  EXPECT_THAT(desk.seen(), Not(HasSubstr("line20")));
  EXPECT_EQ(terminal.worker.asked(), "x");
}

TEST(Corvel, APaneThatCallsForTheUserHearsThatItWasSeen) {
  Terminal terminal;
  terminal.worker.session.send(
      {SessionEvent::PaneMetaChanged{{.stamp = 7}, {1, {"local", "u", "p1"}}}});
  terminal.desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "<seen 7>");
  terminal.desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "");
}

TEST(Corvel, FollowsTheDesktopIntoTheDark) {
  Terminal terminal;
  Desk& desk = terminal.desk;
  const std::string by_day = desk.seen();
  desk.system->appearance = vantor::WindowAppearance::Dark;
  desk.system->callbacks->on_appearance_changed();
  EXPECT_NE(desk.seen(), by_day);
}

TEST(Corvel, NothingIsDrawnWhileNothingHappens) {
  Terminal terminal;
  terminal.desk.settle();
  terminal.desk.platform->fake_dispatcher->advance(1s);
  int frames = terminal.desk.system->frames_drawn;
  for (int i = 0; i < 100; ++i) terminal.desk.settle();
  EXPECT_EQ(terminal.desk.system->frames_drawn, frames);
  terminal.pane.print("\x1b[m");  // changes nothing that can be seen
  terminal.desk.settle();
  EXPECT_EQ(terminal.desk.system->frames_drawn, frames);
}

}  // namespace
}  // namespace corvel
