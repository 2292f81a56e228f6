// The window's connections: a slot (pane_slots.h) for each place that terminals come from, this
// machine or a server. The user works with one of them, the current one, and commands go to its
// worker, which runs on a thread of its own. Main thread only.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "base/result.h"
#include "corvel/backend/worker_event.h"
#include "corvel/connect/open_worker.h"
#include "corvel/terminal_view/pane_slots.h"

namespace corvel {

/// Starts the worker that connects to a source, as `open_worker` does. Tests put their own in its
/// place.
using OpenWorker =
    std::function<base::Result<WorkerHandle>(const SourceKind&, const std::string& config_dir)>;

class Connections {
 public:
  /// Begins with a slot for each connection of the pool, which `config_dir` keeps across runs, and
  /// one for `first`, which is current.
  Connections(std::optional<std::string> config_dir, const SourceKind& first,
              OpenWorker open = corvel::open_worker);

  const PaneSlots& slots() const { return slots_; }
  /// What the user calls servers, which may change at any time.
  void set_names(ConnectionNames names) { slots_.set_names(std::move(names)); }
  PaneSlot& current() const { return *slots_.find(current_); }
  bool is_current(const PaneSlot& slot) const { return slot.id == current_; }
  /// Null where there is none.
  PaneSlot* find(SlotId id) const { return slots_.find(id); }
  /// Sets what the slot is called as long as the user gives it no name.
  void label(PaneSlot& slot, std::string own_label) const;
  /// Reads the pool again, which another client or a part of this one has changed.
  void sync_pool();

  // ---- A slot's worker, from its start to its end ----

  /// The error says for the user why there can be none.
  base::Result<WorkerHandle> open_worker(PaneSlot& slot);
  /// The slot has this worker from now on. Returns the channel on which the worker tells how it
  /// gets on.
  base::Receiver<WorkerEvent> follow(PaneSlot& slot, WorkerHandle worker);
  /// The slot's worker is connected, and its session runs. Returns the channel of the session's
  /// events.
  base::Receiver<SessionEvent> attach(PaneSlot& slot, WorkerEvent::Attached attached);
  void fail(PaneSlot& slot, std::string text);

  // ---- Commands ----

  enum class Sent {
    Yes,
    NotConnected,  // or no longer: the worker is about to tell so
    Refused,       // its worker has gone without a word
  };
  /// Sends a command to the current connection's worker. What can't be sent is left as it was, for
  /// the caller to keep.
  Sent send(FarCommand&& command) const { return send_to(current(), std::move(command)); }
  static Sent send_to(const PaneSlot& slot, FarCommand&& command);

  // ---- From one server to another (several_servers.h) ----

  /// Asks a connection, current or not, to open a pane. `before` is the server that was asked for
  /// one last: what it is still opening is called off.
  Sent open_pane(PaneSlot& slot, uint64_t request, std::string pane_id, SlotId before);
  /// A pane of this slot is shown from now on. The one before stays open in the background, so that
  /// the way back is short.
  void make_current(const PaneSlot& slot);
  /// A slot that is connected; null where none is.
  PaneSlot* find_connected() const;
  /// The same, but never the current one.
  PaneSlot* find_other() const;
  /// Tells the workers which panes beside the shown one to keep open in the background: Ctrl+Tab
  /// then shows them at once. `shown_pane` is missing while none is shown.
  void keep_warm(const std::optional<std::string>& shown_pane) const;

 private:
  const std::optional<std::string> config_dir_;
  const OpenWorker open_;
  PaneSlots slots_;
  SlotId current_ = SlotId::None;
};

}  // namespace corvel
