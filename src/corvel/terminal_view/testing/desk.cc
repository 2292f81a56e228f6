/*
 * Plays everything around a terminal window for tests: a scripted brain with its worker, panes, a
 * user, and a window on a fake platform. A Worker keeps the far ends of the window's channels, so
 * it can send events and read back commands as short words. A Pane writes straight into its glass
 * and announces itself through the worker's session channel. Desk opens the window on a temporary
 * folder and feeds input to the fake system window, and settle lets events arrive and frames be
 * drawn. The usual order is start, attach, settle, open, settle, as in Terminal.
 */
#include "corvel/terminal_view/testing/desk.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <thread>
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/server_pages/admin_outcome.h"
#include "corvel/servers/pool_file.h"
#include "corvel/settings/caret_settings.h"
#include "headless/session/snapshot.h"

namespace corvel {

using namespace std::chrono_literals;

// ---- The worker ----

Worker::Worker(std::string uuid) {
  // The hello is scripted before brain.connect() below; binding() later reads the brain's identity
  // back from the connection's server_hello().
  mux_proto::ServerHello hello = headless::ScriptedBrain::usual_hello();
  hello.instance_uuid = std::move(uuid);
  brain.say_hello(hello);
  auto mirror = std::make_shared<headless::SessionMirror>();
  // The mirror starts with one pane, "p1", which is also the pane that binding() names by default.
  mirror->store(std::make_shared<headless::DecodedSnapshot>(headless::DecodedSnapshot{
      .panes = {std::make_shared<headless::PaneInfo>(headless::PaneInfo{.pane_id = "p1"})}}));
  connected = std::make_shared<ConnectedBrain>(
      ConnectedBrain{.target = {headless::TerminalTarget::Local{}},
                     .key = "local",
                     .epoch = 1,
                     .connection = brain.connect(),
                     .panes = std::make_shared<headless::PaneRegistry>(),
                     .resend = std::make_shared<headless::ResendStore>(),
                     .session = std::move(mirror)});
  register_access_guard(guard, "desk");
  guard->attach_connection(connected->connection, FileAccess::Allowed);
  // Made before anyone attaches, so tell() and a pane's wake signal have a sender at once; what
  // they send waits in session_events_ until attach() hands that receiver over.
  std::tie(session, session_events_) = base::channel<SessionEvent>(base::unbounded);
}

void Worker::tell(std::shared_ptr<const ProjectedSession> now) {
  session.send({SessionEvent::SessionSnapshot{.target = "local",
                                              .instance_uuid = now->source.instance_uuid,
                                              .panes = now->rows,
                                              .session = now}});
}

// Each call makes a new event channel and keeps its sending end, so attach() speaks to whoever got
// the latest handle.
WorkerHandle Worker::start() {
  auto [sender, receiver] = base::channel<WorkerEvent>(base::unbounded);
  events = std::move(sender);
  return {std::make_shared<WorkerState>(), std::move(receiver)};
}

void Worker::attach() {
  auto [sender, receiver] = base::channel<FarCommand>(base::unbounded);
  commands = std::move(receiver);
  // The first attach gives away the receiver made in the constructor. A later one finds it moved
  // out and needs a new pair. A pane's wake signal copies the sender when the pane is built, so
  // panes that are to wake the new receiver must be built after this.
  if (!session_events_)
    std::tie(session, session_events_) = base::channel<SessionEvent>(base::unbounded);
  events.send({WorkerEvent::Attached{"local", "Локально", "wss:local:main", connected,
                                     std::move(sender), std::move(session_events_)}});
}

// Pins the terminal to exactly this brain: name, uuid and boot id are taken from the hello of the
// live connection, not from constants.
ResumeBinding Worker::binding(std::string pane) const {
  const auto& hello = connected->connection->server_hello();
  return {.source = headless::LocalMux{},
          .pinned = true,
          .instance = hello.instance,
          .uuid = hello.instance_uuid,
          .boot = hello.boot_id,
          .pane = std::move(pane)};
}

// Drains the queue, so a command is reported once and the next call starts empty. Typed bytes
// appear as they are and most other commands in angle brackets: an "a" followed by a resize to 129
// by 27 reads "a<129x27>".
std::string Worker::asked() {
  std::string text;
  while (auto command = commands.try_recv()) {
    text += std::visit(
        []<class C>(const C& what) -> std::string {
          if constexpr (std::is_same_v<C, FarCommand::Input>) return what.bytes;
          if constexpr (std::is_same_v<C, FarCommand::Report>) return what.bytes;
          if constexpr (std::is_same_v<C, FarCommand::Resize>)
            return fmt::format("<{}x{}>", what.size.cols, what.size.rows);
          if constexpr (std::is_same_v<C, FarCommand::Attach>) return "<new>";
          if constexpr (std::is_same_v<C, FarCommand::Jump>)
            return fmt::format("<jump {}>", static_cast<int>(what.to));
          if constexpr (std::is_same_v<C, FarCommand::SwitchSession>)
            return fmt::format("<walk {}>", what.step);
          if constexpr (std::is_same_v<C, FarCommand::ListSessions>)
            return fmt::format("<list {}>", what.request);
          if constexpr (std::is_same_v<C, FarCommand::CancelPending>)
            return fmt::format("<no list {}>", what.request);
          if constexpr (std::is_same_v<C, FarCommand::OpenPane>)
            return fmt::format("<open {}>", what.pane_id);
          if constexpr (std::is_same_v<C, FarCommand::Receipt>)
            return fmt::format("<seen {}>", what.stamp);
          if constexpr (std::is_same_v<C, FarCommand::ResumeOrigin>)
            return fmt::format("<pause {}>", what.request);
          if constexpr (std::is_same_v<C, FarCommand::SetPaused>)
            return fmt::format("<paused {}>", fmt::join(what.tab_ids, " "));
          if constexpr (std::is_same_v<C, FarCommand::ActivateServer>)
            return fmt::format("<activate {}>", what.pane_id);
          if constexpr (std::is_same_v<C, FarCommand::SelectByName>)
            return fmt::format("<select {}>", what.pane_id);
          if constexpr (std::is_same_v<C, FarCommand::Park>) return what.keep ? "<park>" : "<drop>";
          if constexpr (std::is_same_v<C, FarCommand::Detach>) return "<detach>";
          if constexpr (std::is_same_v<C, FarCommand::Manage>)
            return fmt::format("<manage {}>", what.request.what.index());
          // Sent to every connection, and of no interest to tests.
          if constexpr (std::is_same_v<C, FarCommand::Refresh>) return "";
          if constexpr (std::is_same_v<C, FarCommand::KeepWarm>) return "";
          if constexpr (std::is_same_v<C, FarCommand::Supersede>) return "";
          // Reached by any command type without a branch above, so a new kind shows up in a test's
          // comparison instead of vanishing.
          return "<other>";
        },
        command->what);
  }
  return text;
}

// ---- A pane ----

Pane::Pane(Worker& worker, std::string id, std::string_view screen)
    : worker(worker), id(std::move(id)), written(screen.size()) {
  // The glass and the stream object must name the same stream, here 2, on the same connection. One
  // worker's panes share that number.
  glass->set_stream(worker.connected->connection, 2);
  stream->attach(2);
  worker.connected->panes->add(stream);
  // The offset is the position behind the screen's bytes, and print() continues from there: after
  // "$ " written is 2, so a print of "ab" goes out with offset 2 and leaves 4.
  glass->apply_output(
      mux_proto::Snapshot{.offset = written, .cols = columns, .rows = rows, .bytes = screen});
  // Publishing starts once the snapshot is in, so the first content is there when it begins.
  glass->start_publishing();
}

// Sends only an event: the window shows the pane after attach() has handed over the receiver and
// settle() has let it arrive. `request` is passed on as it is, and is empty for a pane that nobody
// asked for.
void Pane::open(std::optional<uint64_t> request) {
  worker.session.send(
      {SessionEvent::TerminalOpened{request,
                                    ProjectedRow{.instance_uuid = worker.connected->instance_uuid(),
                                                 .pane_id = id,
                                                 .space_id = space,
                                                 .title = title},
                                    epoch, glass, wake, worker.connected}});
}

void Pane::print(std::string_view bytes) {
  glass->apply_output(mux_proto::Output{.offset = written, .bytes = bytes});
  written += bytes.size();
}

void Pane::end(std::shared_ptr<const ProjectedSession> left) {
  glass->set_end("exited");
  // The rows are copied before `left` is moved into the event below; without a session the list is
  // empty.
  std::vector<ProjectedRow> rows = left ? left->rows : std::vector<ProjectedRow>();
  worker.session.send({SessionEvent::SessionsListed{"local", std::move(rows),
                                                    "Session detached: exited", std::move(left)}});
}

// ---- The user ----

bool sees_soon(Desk& desk, std::string_view text) {
  // The limit runs by real time, because other threads work by it, while each seen() moves the
  // fake dispatcher by only 60 ms.
  auto deadline = std::chrono::steady_clock::now() + 10s;
  while (desk.seen().find(text) == std::string::npos) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(1ms);
  }
  return true;
}

// Settles between looks, since the window must handle the user's step before it sends anything.
// After 10 s of real time without a message the answer is the word "nothing", so a comparison
// fails instead of hanging.
std::string told_to_servers(Desk& desk) {
  auto deadline = std::chrono::steady_clock::now() + 10s;
  auto text = desk.left.try_recv();
  while (!text && std::chrono::steady_clock::now() < deadline) {
    desk.settle();
    std::this_thread::sleep_for(1ms);
    text = desk.left.try_recv();
  }
  return text.value_or("nothing");
}

void ShownWithoutWindow::show(Pane& pane) {
  shown.show(
      ActivePane({.row = {.instance_uuid = worker.connected->instance_uuid(), .pane_id = pane.id},
                  .epoch = pane.epoch,
                  .glass = pane.glass,
                  .wake = pane.wake,
                  .brain = worker.connected}));
  shown.look(ShownPane::Look::Always);
}

void ShownWithoutWindow::print(std::string_view text) {
  pane.print(text);
  // No window looks at the pane after a change here, so the fixture does it itself.
  shown.look(ShownPane::Look::Always);
}

Desk::Desk(std::optional<RememberedTerminal> remembered, FileViewer viewer, Servers others,
           OpenWorker open, RestoreWorker restore)
    : servers(std::move(others)) {
  // No brain of the user's may answer: nobody has this name.
  static const int instance = ::setenv("ONDREL_MUX_INSTANCE", "nobody-at-this-desk", 1);
  // The static runs setenv once per process, and later desks check the same stored result.
  EXPECT_EQ(instance, 0);
  EXPECT_TRUE(add_to_pool(folder.path(), {headless::LocalMux{}, ""}));
  // Each extra source must be a LocalMux, since std::get throws for any other alternative.
  for (const auto& [source, worker] : servers)
    EXPECT_TRUE(
        add_to_pool(folder.path(), {source, std::get<headless::LocalMux>(source).instance}));
  // Looks into `servers` at the moment of the call, so a test may change the list later. A source
  // with a null worker fails as not running, and one that isn't listed goes to the real
  // open_worker. The captured `this` ties the desk to its address.
  auto open_known = [this](const SourceKind& source,
                           const std::string& config_dir) -> base::Result<WorkerHandle> {
    for (const auto& [known, worker] : servers) {
      if (known != source) continue;
      if (worker) return worker->start();
      return base::fail(base::ErrorKind::Other, "Не запущен");
    }
    return corvel::open_worker(source, config_dir);
  };
  if (!open) open = open_known;
  auto restore_known = [this, restore](const std::string& config_dir, const ResumeBinding& terminal,
                                       std::shared_ptr<headless::ResendStore> typed) {
    // `restored` is read when a terminal is restored, so a test may set it after the desk has been
    // built.
    return restored ? restored->start() : restore(config_dir, terminal, std::move(typed));
  };
  constexpr uint16_t nobody = 9;  // a port where nothing listens
  auto refuse = [](const AdminRequest&, const std::stop_token&) { return Failed{"Недоступно"}; };
  profile = take_start_locks(folder.path());
  // The window gets the sending end and `left` the other, which told_to_servers() reads.
  auto [leave, list] = base::channel<std::string>(base::unbounded);
  left = std::move(list);
  load_voice_settings(folder.path(), *app, keys);
  app->set_global(CaretSettings());
  install_appearance_and_keys(*app, folder.path());
  vantor::WindowOptions options{.bounds = vantor::WindowBounds{.bounds = {{0, 0}, {940, 600}}}};
  adjust_main_window_options(options, *app);
  // The callback moves out of locals that it holds by reference, so it has to run once and before
  // this constructor returns.
  auto opened = open_window(*app, options, [&](vantor::Window& window, vantor::App& app) {
    return app.create_entity<Corvel>(window, Corvel::Start{.config_dir = folder.path(),
                                                           .profile = profile,
                                                           .remembered = std::move(remembered),
                                                           .open_file = std::move(viewer),
                                                           .open_worker = std::move(open),
                                                           .restore_worker = restore_known,
                                                           .speech = {"127.0.0.1", nobody},
                                                           .headless = {.pages = refuse},
                                                           .leave = std::move(leave)});
  });
  EXPECT_TRUE(opened);
  system = platform->windows[0];
}

void Desk::settle() {
  // One frame can start work that is finished only in the next, hence three rounds; together they
  // advance the fake time by 60 ms.
  for (int i = 0; i < 3; ++i) {
    platform->fake_dispatcher->advance(20ms);
    system->request_frame();
  }
}

std::string Desk::seen() {
  settle();
  return describe(*system->last_scene, *system->atlas);
}

vantor::Point Desk::place_of(std::string_view text) {
  const std::string scene = seen();
  // Searches backwards from the match to the start of its "text x,y" entry. The text must be in
  // the scene.
  const size_t line = scene.rfind("text ", scene.find(text));
  vantor::Point base;
  EXPECT_EQ(std::sscanf(scene.c_str() + line, "text %f,%f", &base.x, &base.y), 2) << scene;
  // Moves 3 to the right and 3 up, from the start of the line into its letters: an entry at 100,50
  // gives 103,47.
  return base + vantor::Point{3, -3};
}

void Desk::click(vantor::Point place, vantor::Modifiers held) {
  system->input(vantor::ButtonPress{.position = place, .modifiers = held});
  system->input(vantor::ButtonRelease{.position = place, .modifiers = held});
}

void Desk::press(std::string_view keystroke, uint32_t code, bool is_held) {
  vantor::Keystroke key = vantor::Keystroke::parse(keystroke).value();
  auto kind = code ? vantor::PlatformKey::Kind::VirtualKey : vantor::PlatformKey::Kind::None;
  // The scope must last while input() runs, so that the handlers see the platform's code for this
  // key; code 0 stands for a key without one.
  vantor::PlatformKeyScope scope({kind, code, key.modifiers});
  // As on a real system, a key that nobody handled becomes text, but only a single byte without
  // modifiers: "a" is typed, "enter" and "ctrl-a" are not.
  bool is_typed = key.key.size() == 1 && !key.modifiers.any();
  if (system->input(vantor::KeyPress{.keystroke = key, .is_held = is_held}).propagate && is_typed)
    type(key.key);
}

void Desk::release(std::string_view keystroke, uint32_t code) {
  vantor::Keystroke key = vantor::Keystroke::parse(keystroke).value();
  vantor::PlatformKeyScope scope({vantor::PlatformKey::Kind::VirtualKey, code, {}});
  system->input(vantor::KeyRelease{.keystroke = key});
}

void Desk::type(std::string_view text) {
  // A frame has to be drawn first for the focused element to install its input handler.
  settle();
  ASSERT_TRUE(system->input_handler);
  system->input_handler->insert_text(std::nullopt, text);
}

// The order of the members matters: worker is built before desk, whose arguments call it, and pane
// comes last because it registers with the worker's connection.
Terminal::Terminal(FileViewer viewer, Servers others)
    : desk(RememberedTerminal{worker.binding(), worker.start()}, std::move(viewer),
           std::move(others)) {
  worker.attach();
  desk.settle();
  pane.open();
  desk.settle();
  // Throws away the commands of the start, so a test's first asked() holds only what the test
  // caused.
  worker.asked();
}

}  // namespace corvel
