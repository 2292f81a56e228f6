// Shells on a machine far away, and the line to it, which hangs, breaks, loses what was just sent,
// and comes back when the test says so.
//
// Between the window and the shells works the session that the client itself runs there. Only the
// loop around it is played here, and the brain. All of it happens in run(), on the test's thread
// and by the clock that the test moves, so that a story goes the same way each time.
//
//   FarShells work("work", {"mail", "irc"}, clock);
//   work.ran = [](const std::string& shell, const std::string& line) { ... };
//   auto open = [&](const SourceKind&, const std::string&) { return work.connect(); };
//   Desk desk({}, {}, {...}, open);
//   work.cut();
//
//   while (work.run()) desk.settle();   // and as time passes
#pragma once
#include <chrono>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/backend/far_session.h"
#include "corvel/backend/worker_handle.h"
#include "headless/mux/testing/scripted_brain.h"
#include "platform/os/clock.h"

namespace corvel {

/// What somebody types into. It takes pastes as a whole, and Ctrl+U and Ctrl+C as shells do. The
/// line "exit" ends it, and after "ask" it calls for the user.
struct FarShell {
  std::string name;
  /// Stands at the prompt.
  std::string line;
  /// Waits for the end of a paste, and takes everything until then for a part of it.
  bool is_pasting = false;
  /// Until somebody types into it.
  bool calls_user = false;
  /// Bytes that it has ever written.
  uint64_t written = 0;

  /// "name$"
  std::string prompt() const { return name + "$ "; }
  /// What it writes for these bytes. Lines that are run are added to `runs`.
  std::string type(std::string_view bytes, std::vector<std::string>& runs);
};

class FarShells {
 public:
  using Milliseconds = std::chrono::milliseconds;

  FarShells(std::string name, const std::vector<std::string>& shells,
            const platform::ManualClock& clock);
  ~FarShells();

  /// The window's way there. Only the last one is served.
  WorkerHandle connect();
  /// The same, back to this shell or not at all.
  WorkerHandle restore(std::string shell, std::shared_ptr<headless::ResendStore> typed);

  /// Does what is due. Returns whether there was anything.
  bool run();
  /// When there is more to do, if nothing else happens.
  base::Instant next() const;

  // ---- What may happen to it ----

  /// The brain's process stands still. What was sent to it waits there, also when the window has
  /// given up the connection meanwhile.
  void stop() { is_stopped_ = true; }
  void go_on() { is_stopped_ = false; }
  /// Nothing gets through any more. Both ends notice it by the silence.
  void silence();
  /// The connection breaks at once, and nobody gets through until mend().
  void cut();
  void mend();
  /// The brain's process has ended, and with it its shells, until another one is started.
  void kill();
  void start_anew();
  /// Another client has a new shell there, or ends one.
  void open_elsewhere();
  void end_elsewhere(std::string_view shell);

  /// Connected, and as quick as usual.
  bool is_well() const;

  const std::string name;
  std::string uuid;
  std::function<void(const std::string& shell, const std::string& line)> ran;
  static constexpr Milliseconds usual_delay{10};
  /// One way.
  Milliseconds delay = usual_delay;
  /// So long does it take to store a picture.
  Milliseconds picture_time{200};
  bool refuses_pictures = false;
  /// In the order in which Ctrl+Tab goes.
  std::vector<std::string> names() const;
  /// With those that have ended.
  const std::vector<std::string>& all_names() const { return all_names_; }

 private:
  struct Frame {
    base::Instant arrives;
    std::string bytes;
    /// The answer to a pasted text, for which a thread waits.
    bool is_verdict = false;
    /// The session has changed, too.
    bool is_news = false;
  };
  struct Connection;
  struct Picture;

  // ---- The worker ----

  void tell(WorkerEvent event) const { events_.send(std::move(event)); }
  void attach();
  void lose(std::string reason);
  void stop_working();
  void fail_to_restore();
  bool work();
  bool carry_out_next();
  void carry_out(FarCommand command);
  bool store_pictures();
  /// Waits for the thread that waits for the brain's word.
  void answer_pasted_path();
  bool notice_silence();

  // ---- The brain ----

  json::Value session() const;
  void take_frames();
  bool take_answers();
  bool take_input(Connection& connection);
  void handle(Connection& connection, uint32_t stream, const mux_proto::Message& message);
  void answer(const mux_proto::Request& asked);
  void add(const std::string& shell);
  std::string add_shell();
  void end(FarShell& shell);
  /// After everything that was sent before.
  void send_news();
  void write(FarShell& shell, std::string_view bytes);
  void send(uint32_t stream, const mux_proto::Message& message, bool is_verdict = false);
  FarShell* find(std::string_view shell);
  bool is_reachable() const { return !is_cut_ && !is_silent_ && !is_stopped_; }

  const platform::ManualClock& clock_;
  std::vector<std::unique_ptr<FarShell>> shells_;
  std::vector<std::string> all_names_;
  int created_ = 0;
  uint64_t revision_ = 1;

  bool is_stopped_ = false;
  bool is_silent_ = false;
  bool is_cut_ = false;
  bool is_killed_ = false;

  // The window's worker.
  std::shared_ptr<WorkerState> state_;
  base::Sender<WorkerEvent> events_;
  base::Sender<SessionUpdate> updates_;
  base::Sender<SessionEvent> session_events_;
  base::Receiver<FarCommand> commands_;
  std::shared_ptr<SessionBell> bell_;
  std::unique_ptr<FarSession> session_;
  FarSession::Carried carried_;
  /// The shell that the window is to be back at.
  std::optional<std::string> restored_;
  /// Waits for the brain, and with it all that the window asks.
  std::optional<FarCommand> blocked_;
  std::deque<Picture> pictures_;
  int attempt_ = 0;
  base::Instant next_try_;

  /// The last one, and those before it: the window may still look at their panes.
  std::vector<std::unique_ptr<Connection>> connections_;
};

}  // namespace corvel
