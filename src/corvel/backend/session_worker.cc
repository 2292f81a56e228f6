/*
 * Runs one session on the calling thread: each round looks after the panes, checks whether the
 * session must end, then takes one command or, if none waits, one update from the brain. With
 * neither, it sleeps on a bell that commands ring through their waker and that the session shares.
 */
#include "corvel/backend/session_worker.h"

#include <chrono>
#include <utility>

namespace corvel {

namespace {

class SessionLoop {
 public:
  // `brain_` is read from the view before `session_` takes the whole opened session away; this
  // relies on the order in which the members are declared.
  explicit SessionLoop(SessionStart start)
      : brain_(start.session.view->brain()),
        bell_(start.bell),
        commands_(std::move(start.commands)),
        cancelled_(start.cancelled),
        binding_(std::move(start.binding)),
        session_(std::move(start.session), std::move(start.events), start.cancelled, start.bell) {
    commands_.set_waker([bell = bell_] { bell->ring(); });
    session_.drain_session_updates();
    if (!binding_) {
      session_.resume(start.carried);
    } else if (matches_live_session(*binding_, *brain_)) {
      session_.open_remembered(binding_->pane);
    }
  }

  SessionEnd run() {
    while (true) {
      session_.look_after_panes();
      if (session_.shows_pane()) binding_.reset();
      if (cancelled_()) return end(Why::Unwanted);
      if (!session_.is_connected()) return end(Why::Lost);
      if (session_.window_is_gone()) return end(Why::Unwanted);
      // The binding is dropped once a pane shows. If it is still here and nothing is opening, its
      // terminal won't come; a binding that didn't match the live session ends here too.
      if (binding_ && !session_.is_opening()) return end(Why::Unwanted);

      auto command = commands_.try_recv();
      if (command) {
        // Read before the command is moved away.
        bool is_last = std::holds_alternative<FarCommand::Detach>(command->what);
        session_.carry_out(*std::move(command));
        if (is_last) return end(Why::Unwanted);
      } else if (command.error() == base::ChannelStatus::Closed) {
        return end(Why::Unwanted);
      } else if (!session_.apply_session_update()) {  // one, because a key may have come meanwhile
        wait();
      }
    }
  }

 private:
  enum class Why { Unwanted, Lost };

  /// Nothing is looked at again and again, except for panes that are about to leave.
  void wait() {
    constexpr std::chrono::milliseconds house_time{250};
    if (!session_.needs_looks()) return bell_->wait({});
    base::Instant now = std::chrono::steady_clock::now();
    // `next_look_` starts at zero, so the first look comes at once. If the bell rings 100 ms
    // later, the house isn't kept again; the wait goes on for the remaining 150 ms.
    if (now >= next_look_) {
      session_.keep_house();
      next_look_ = now + house_time;
    }
    bell_->wait(next_look_);
  }

  SessionEnd end(Why why) {
    base::Receiver<FarCommand> too_late;
    if (why == Why::Lost) {
      // The window drops what concerns a lost connection, so it must be lost by now.
      brain_->connection->wait_lost(std::chrono::seconds(1));
      // The receiver outlives this loop, so later commands must no longer ring its bell.
      commands_.set_waker({});
      too_late = std::move(commands_);
    }
    return {.lost = why == Why::Lost,
            .binding_unused = binding_.has_value(),
            .carried = session_.carry(),
            .commands = std::move(too_late)};
  }

  const BrainHandle brain_;
  const std::shared_ptr<SessionBell> bell_;
  base::Receiver<FarCommand> commands_;
  const CancelProbe cancelled_;
  std::optional<ResumeBinding> binding_;
  FarSession session_;
  base::Instant next_look_{};
};

}  // namespace

SessionEnd run_session_worker(SessionStart start) {
  return SessionLoop(std::move(start)).run();
}

}  // namespace corvel
