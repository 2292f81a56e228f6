// A window's hold on the worker of one connection.
//
//   WorkerHandle worker = spawn_local_attach("", config_dir);      // local_attach.h
//   worker.events.set_waker(...);    // or wait for them
//   ...
//   worker.stop();                   // or let go of it
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <variant>

#include "base/channel.h"
#include "corvel/backend/worker_event.h"
#include "corvel/backend/write_once.h"
#include "corvel/servers/access_guard.h"
#include "corvel/servers/ssh_route.h"
#include "headless/records/place.h"
#include "headless/records/servers.h"

namespace corvel {

/// The server that a connection to another machine leads to or goes through, as it was when the
/// connection was opened.
struct FarTarget {
  /// Its gateway is reached directly, or over SSH.
  std::variant<headless::Server, SshRoute> server;
  std::string config_dir;
};

/// What a worker and its window share. Any thread may use it.
struct WorkerState {
  /// Revoked to stop the worker, by the window or because its server was forgotten.
  AccessGuard guard;
  /// The window shows the worker's terminal: a lost connection is worth another try.
  std::atomic<bool> keep_reconnecting = false;
  /// The server; never filled for a brain of this machine.
  WriteOnce<std::shared_ptr<const FarTarget>> target;
  /// The machine behind the server, where the connection leads on to one.
  WriteOnce<headless::Route> place;

  bool is_cancelled() const { return guard.is_revoked(); }
};

/// Whether nobody wants the worker any more. Asked on its thread.
using CancelProbe = std::function<bool()>;

/// The worker runs on a thread of its own, which nobody waits for. It ends its connection and
/// stops when the handle goes.
class WorkerHandle {
 public:
  WorkerHandle(std::shared_ptr<WorkerState> state, base::Receiver<WorkerEvent> events)
      : events(std::move(events)), state_(std::move(state)) {}
  WorkerHandle(WorkerHandle&&) noexcept = default;
  WorkerHandle& operator=(WorkerHandle other) noexcept {
    std::swap(events, other.events);
    std::swap(state_, other.state_);
    return *this;
  }
  ~WorkerHandle() {
    if (state_) stop();
  }

  /// May be taken out, by the task that waits for them.
  base::Receiver<WorkerEvent> events;

  /// Stops the worker for good. A new connection needs a new worker.
  void stop() const { state_->guard.revoke(); }
  bool is_stopped() const { return state_->is_cancelled(); }
  void keep_reconnecting() const { state_->keep_reconnecting = true; }
  /// Null for a brain of this machine, and until the worker knows it.
  std::shared_ptr<const FarTarget> target() const {
    const auto* target = state_->target.get();
    return target ? *target : nullptr;
  }
  /// Null where the connection ends at the server itself, and until the worker knows it.
  const headless::Route* place() const { return state_->place.get(); }

 private:
  std::shared_ptr<WorkerState> state_;
};

// ---- For the workers' own files ----

/// What a worker does, from its first event to its last.
using WorkerBody = std::move_only_function<void(const std::shared_ptr<WorkerState>&,
                                                const base::Sender<WorkerEvent>&)>;

struct WorkerStart {
  std::string thread_name;
  /// What forgetting the worker's server revokes; empty for none.
  std::string access_key;
  /// What the user reads when there is no thread for the worker.
  std::string failure = "Не удалось запустить подключение";
};
WorkerHandle start_worker(WorkerStart start, WorkerBody body);

}  // namespace corvel
