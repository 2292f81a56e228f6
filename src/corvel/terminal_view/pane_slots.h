// The connections of a window. Each place that terminals come from, this machine or a server, has a
// slot, whether it is connected or not.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "corvel/backend/connected_brain.h"
#include "corvel/backend/far_command.h"
#include "corvel/backend/session_event.h"
#include "corvel/backend/slot_id.h"
#include "corvel/backend/worker_handle.h"
#include "corvel/servers/connection_names.h"
#include "corvel/servers/pool_file.h"
#include "vantor/platform/executor.h"

namespace corvel {

struct SlotState {
  struct Idle {};
  struct Connecting {
    std::string status;
    /// What it was connected to before. The worker brings back the terminal that was shown there.
    std::weak_ptr<const ConnectedBrain> lost = {};
  };
  struct Connected {
    BrainHandle brain;
    base::Sender<FarCommand> commands;
  };
  struct Failed {
    std::string text;
  };
};

/// Panes that a connection's worker keeps open though nobody sees them, so that Ctrl+Tab shows them
/// at once. Where the window shows a pane of this connection, the worker chooses `wanted` others by
/// itself; else it keeps `pane_ids`.
struct WarmSet {
  uint64_t wanted = 0;
  std::vector<std::string> pane_ids = {};
  friend bool operator==(const WarmSet&, const WarmSet&) = default;
};

struct PaneSlot {
  SlotId id;
  SourceKind source;
  /// Names the source in records, such as those of paused tabs.
  std::string key;
  /// What the user reads.
  std::string label;
  /// The label is a name that the user gave to it.
  bool is_named = false;
  /// The label without that name.
  std::string own_label;
  /// The pool has the source: the client keeps it across runs, and connects to it by itself.
  bool pooled = false;

  std::variant<SlotState::Idle, SlotState::Connecting, SlotState::Connected, SlotState::Failed>
      state;
  /// The panes of its brain, and how many of them wait for the user.
  std::vector<ProjectedRow> rows;
  PaneMeta calls;
  /// The same panes in their spaces and tabs; null where only the panes are known.
  std::shared_ptr<const ProjectedSession> session;
  /// The brain has told of its panes, though there may be none.
  bool is_listed = false;
  /// What its worker was told to keep open.
  WarmSet warm;
  /// The terminal's size as the worker knows it.
  std::optional<headless::PaneSize> sent_size;
  std::optional<WorkerHandle> worker;
  // Bring the worker's events to the window.
  vantor::TaskHandle<void> worker_events;
  vantor::TaskHandle<void> session_events;
  /// Looks for a brain that has gone, with one worker after the other.
  vantor::TaskHandle<void> search;
  /// Counts the workers that the slot has let go of: what these still tell is for nobody.
  int past_workers = 0;

  const SlotState::Connected* connected() const {
    return std::get_if<SlotState::Connected>(&state);
  }
  /// What it is connected to, or was before its worker began to look for it; null for none.
  BrainHandle brain() const {
    if (const auto* session = connected()) return session->brain;
    const auto* search = std::get_if<SlotState::Connecting>(&state);
    return search ? search->lost.lock() : nullptr;
  }
  /// Nobody has begun to connect, or it has come to nothing.
  bool is_disconnected() const {
    return std::holds_alternative<SlotState::Idle>(state) ||
           std::holds_alternative<SlotState::Failed>(state);
  }
  /// Lets go of the connection.
  void reset();
};

/// "● 3 панели", "× Связь потеряна"
std::string connection_caption(const PaneSlot& slot);

class PaneSlots {
 public:
  /// A slot for each entry of the pool, and one for `primary`, whose id it gives.
  SlotId seed(const std::vector<PoolEntry>& pool, const SourceKind& primary);
  /// The source's slot, made where there is none. An empty label changes nothing.
  PaneSlot& ensure(const SourceKind& source, const std::string& label, bool pooled);

  /// What the user calls servers.
  void set_names(ConnectionNames names);
  /// Finds the label anew, after the slot's source or own label has changed.
  void relabel(PaneSlot& slot) const;

  /// Null where there is none.
  PaneSlot* find(SlotId id) const;
  PaneSlot* find(const SourceKind& source) const;
  const std::vector<std::unique_ptr<PaneSlot>>& all() const { return slots_; }
  /// Panes that wait for the user, in all connections that are open.
  PaneMeta count_calls() const;

 private:
  // Each stays where it is, whatever is added.
  std::vector<std::unique_ptr<PaneSlot>> slots_;
  ConnectionNames names_;
};

}  // namespace corvel
