// The tabs that the user has paused, in all connections of the window: stepping from pane to pane
// passes them by, and whoever types there resumes them. Each connection's worker, which does the
// steps, hears of every change. The next start knows them still, and clients that pause side by
// side keep each other's.
//
// What can't be saved holds for this run, and is saved with the next change.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/settings/paused_tabs.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/several_servers.h"

namespace corvel {

class Pauses {
 public:
  /// Reads what was paused before. Without a folder nothing is kept.
  explicit Pauses(std::optional<std::string> config_dir);

  // ---- Looking ----

  bool is_paused(const PaneSlot& slot, const ProjectedRow& pane) const;
  /// Tabs that can be resumed, in all connections that are open.
  uint64_t count(const PaneSlots& slots) const;
  /// For the worker of this connection, when it begins.
  FarCommand::SetPaused paused_in(const PaneSlot& slot) const;

  // ---- Changing: true when anything is different then ----

  /// Resumes the pane's tab. The other tabs of its space stay paused.
  bool resume(const PaneSlot& slot, const ProjectedRow& pane);
  bool resume_all(const PaneSlots& slots);
  /// Takes over what the connection's worker says.
  bool replace(const PaneSlot& slot, const SessionEvent::PauseToggled& told);
  /// Forgets what the connection's brain no longer has.
  bool reconcile(const PaneSlot& slot);

  // ---- Several connections in one window, each of whose workers knows only its own panes ----

  using Place = ServerPane;
  /// The pane that is `count` steps after `from`, or before it; the last one is followed by the
  /// first. Panes that are paused, or whose server is away, are passed by. None where `from` has
  /// gone.
  std::optional<Place> step(const PaneSlots& slots, const Place& from, int64_t count) const;
  struct Toggled {
    SessionEvent::PauseResult result = SessionEvent::PauseResult::None;
    /// Where to go on, once the tab is paused.
    std::optional<Place> next;
  };
  /// Pauses the pane's tab, unless it is the last one, or resumes it.
  Toggled toggle(const PaneSlots& slots, const PaneSlot& slot, const ProjectedRow& pane);

 private:
  /// Saves the pauses if they have `changed`, and returns that.
  bool save_if(bool changed);
  /// The same, and the connection's worker hears of it.
  bool save_and_tell_if(bool changed, const PaneSlot& slot);

  const std::optional<std::string> config_dir_;
  PausedRegistry registry_;
  /// What the file has of it.
  PausedRegistry saved_;
};

}  // namespace corvel
