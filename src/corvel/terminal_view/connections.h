// The window's connections: a slot for each source of terminals, one of which is current, and
// the way of commands to its worker. Main thread only.
#pragma once
#include <optional>
#include <string>
#include <utility>

#include "base/result.h"
#include "corvel/backend/worker_event.h"
#include "corvel/terminal_view/pane_slots.h"

namespace corvel {

class Connections {
 public:
  /// Begins with the slots of the pool that `config_dir` has. `first` is current; without one
  /// it is the brain of this machine.
  Connections(std::optional<std::string> config_dir, const std::optional<SourceKind>& first);

  const PaneSlots& slots() const { return slots_; }
  PaneSlot& current() const { return *slots_.find(current_); }
  bool is_current(const PaneSlot& slot) const { return slot.id == current_; }
  /// Null where there is none.
  PaneSlot* find(SlotId id) const { return slots_.find(id); }
  /// New terminals come from this machine, unless another one is connected.
  void choose_for_new_terminal();

  // ---- A slot's worker, from its start to its end ----

  /// The error says for the user why there can be none.
  base::Result<WorkerHandle> open_worker(PaneSlot& slot);
  /// The slot has this worker from now on. Gives what it tells.
  base::Receiver<WorkerEvent> follow(PaneSlot& slot, WorkerHandle worker);
  /// Its session runs. Gives what that tells.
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

 private:
  const std::optional<std::string> config_dir_;
  PaneSlots slots_;
  SlotId current_ = SlotId::None;
};

}  // namespace corvel
