// Somebody who works in a terminal view. The test plays the user, the worker of the connection
// and the programs in the panes; the window exists only on paper.
//
//   Terminal terminal;
//   terminal.desk.press("a");
//   EXPECT_EQ(terminal.worker.asked(), "a");
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/dictation/testing/stand_in_keys.h"
#include "corvel/servers/access_guard.h"
#include "corvel/terminal_view/corvel.h"
#include "headless/mux/testing/scripted_brain.h"
#include "headless/terminal/glass_pane.h"
#include "testing/temp_folder.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {

/// A brain, and the worker that leads there, as the window meets them.
struct Worker {
  /// `uuid` names the brain.
  explicit Worker(std::string uuid = "u");
  ~Worker() {
    if (connected.use_count() > 1) brain.forget_client();  // the window has it
  }

  WorkerHandle start();
  void attach();
  /// Its panes have changed.
  void tell(std::shared_ptr<const ProjectedSession> now);
  ResumeBinding binding(std::string pane = "p1") const;

  /// What the window asked for since the last time, a word for each.
  std::string asked();

  headless::ScriptedBrain brain;
  std::shared_ptr<ConnectedBrain> connected;
  std::shared_ptr<AccessGuard> guard = std::make_shared<AccessGuard>();
  base::Sender<WorkerEvent> events;
  base::Receiver<FarCommand> commands;
  base::Sender<SessionEvent> session;

 private:
  base::Receiver<SessionEvent> session_events_;
};

/// A pane of that brain, as large as the window wants it. Each is attached once.
struct Pane {
  static constexpr int columns = 129, rows = 27;

  Pane(Worker& worker, std::string id, std::string_view screen);

  void open(std::optional<uint64_t> request = {});
  void print(std::string_view bytes);
  /// Its shell has ended, and a list of what is left takes its place.
  void end(std::shared_ptr<const ProjectedSession> left = nullptr);

  Worker& worker;
  const std::string id;
  std::string title = "shell " + id;
  std::string space;
  uint64_t epoch = 1;
  uint64_t written;
  /// The window may keep the pane, and wake it, when the test has let go of it.
  std::shared_ptr<headless::WakeSignal> wake =
      std::make_shared<headless::WakeSignal>([session = worker.session] {
        session.send({SessionEvent::TerminalChanged{}});
        return true;
      });
  std::shared_ptr<headless::GlassPane> glass = std::make_shared<headless::GlassPane>(
      headless::PaneIdentity{{worker.connected->target}, id, epoch}, columns, rows, wake);
  std::shared_ptr<headless::PaneStream> stream = std::make_shared<headless::PaneStream>(
      id, worker.connected->connection, worker.connected->resend, glass);
};

/// The pane that a terminal view would show, for parts that are tried without a window.
struct ShownWithoutWindow {
  explicit ShownWithoutWindow(std::string_view text) : pane(worker, "p1", text) { show(pane); }
  void show(Pane& pane);
  void print(std::string_view text);

  Worker worker;
  Pane pane;
  Connections connections{{}, headless::LocalMux{}};
  ShownPane shown{connections};
};

/// Where a source leads to; null where no brain runs.
using Servers = std::vector<std::pair<SourceKind, Worker*>>;

struct Desk {
  /// The window's pool has the brain of this machine, and these. `open` and `restore` take the
  /// place of their workers.
  explicit Desk(std::optional<RememberedTerminal> remembered = {}, FileViewer viewer = {},
                Servers others = {}, OpenWorker open = {},
                RestoreWorker restore = spawn_restore_worker);

  /// Lets everything arrive, and draws what has changed.
  void settle();
  std::string seen();
  /// Where a line of text begins that is seen.
  vantor::Point place_of(std::string_view text);

  /// A key with the code that the system gives it.
  void press(std::string_view keystroke, uint32_t code = 0, bool is_held = false);
  void release(std::string_view keystroke, uint32_t code = 0);
  void type(std::string_view text);
  void click(vantor::Point place, vantor::Modifiers held = {});

  /// Where the window connects to by itself.
  Servers servers;
  /// Brings lost terminals back. Null leaves that to `restore`.
  Worker* restored = nullptr;

  testing::TempFolder folder;
  /// For dictation, which reaches no service.
  std::shared_ptr<StandInKeys> keys = std::make_shared<StandInKeys>();
  std::shared_ptr<ProfileState> profile;
  /// Hears when the user goes back to the list of servers.
  base::Receiver<std::string> left;
  std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app = vantor::App::create(platform);
  std::shared_ptr<vantor::FakeWindowState> system;
};

/// Waits until the text is seen, for what other threads bring there.
bool sees_soon(Desk& desk, std::string_view text);
/// What the list of servers is told once the user is back there.
std::string told_to_servers(Desk& desk);

/// A window with a terminal that somebody works in.
struct Terminal {
  explicit Terminal(FileViewer viewer = {}, Servers others = {});

  Worker worker;
  Desk desk;
  Pane pane{worker, "p1", "$ "};
};

}  // namespace corvel
