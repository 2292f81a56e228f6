// The window's connections: a slot for each source of terminals, one of which is current, and
// the way of commands to its worker. Main thread only.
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

/// The way to a source, and to the folder of what the user has seen there.
using OpenWorker =
    std::function<base::Result<WorkerHandle>(const SourceKind&, const std::string& config_dir)>;

class Connections {
 public:
  /// Begins with the slots of the pool that `config_dir` has. `first` is current.
  Connections(std::optional<std::string> config_dir, const SourceKind& first,
              OpenWorker open = corvel::open_worker);

  const PaneSlots& slots() const { return slots_; }
  /// What the user calls servers, which may change at any time.
  void set_names(ConnectionNames names) { slots_.set_names(std::move(names)); }
  PaneSlot& current() const { return *slots_.find(current_); }
  bool is_current(const PaneSlot& slot) const { return slot.id == current_; }
  /// Null where there is none.
  PaneSlot* find(SlotId id) const { return slots_.find(id); }
  /// What the slot is called unless the user gave it a name.
  void label(PaneSlot& slot, std::string own_label) const;
  /// Another client, or a part of this one, has changed the pool.
  void sync_pool();

  // ---- A slot's worker, from its start to its end ----

  /// The error says for the user why there can be none.
  base::Result<WorkerHandle> open_worker(PaneSlot& slot);
  /// The slot has this worker from now on. Gives what it tells.
  base::Receiver<WorkerEvent> follow(PaneSlot& slot, WorkerHandle worker);
  /// The slot's session runs. Gives what that tells.
  base::Receiver<SessionEvent> attach(PaneSlot& slot, WorkerEvent::Attached attached);
  void fail(PaneSlot& slot, std::string text);

  // ---- Commands ----

  enum class Sent {
    Yes,
    NotConnected,  // or no longer, which the worker tells by itself
    Refused,       // its worker has gone without a word
  };
  /// Asks the current connection's session. What isn't sent is left as it was.
  Sent send(FarCommand&& command) const { return send_to(current(), std::move(command)); }
  static Sent send_to(const PaneSlot& slot, FarCommand&& command);

  // ---- From one server to another (several_servers.h) ----

  /// Asks for a pane of any connection. Whatever `before` was asked for is void.
  Sent open_pane(PaneSlot& slot, uint64_t request, std::string pane_id, SlotId before);
  /// A pane of this slot is shown from now on. The pane before is kept at hand.
  void make_current(const PaneSlot& slot);
  /// A slot that is connected; null where none is.
  PaneSlot* find_connected() const;
  /// The same, but never the current one.
  PaneSlot* find_other() const;
  /// Tells the connections what is beside the pane that is shown; none where there is none.
  void keep_warm(const std::optional<std::string>& shown_pane) const;

 private:
  const std::optional<std::string> config_dir_;
  const OpenWorker open_;
  PaneSlots slots_;
  SlotId current_ = SlotId::None;
};

}  // namespace corvel
