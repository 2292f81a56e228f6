// From the terminal that is shown to another one: which that is, and asking its server for it.
//
//   the user presses Ctrl+Tab         std::optional<ServerPane> pane = next.after(PaneStep{...})
//   or chooses a pane in a list       if (!next.open(pane, now)) ...its server is away
//
// What is typed from then on waits for that terminal (typing/typing.h). Main thread only.
#pragma once
#include <cstdint>
#include <optional>

#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/pauses.h"
#include "corvel/terminal_view/several_servers.h"
#include "corvel/terminal_view/shown_pane.h"
#include "corvel/typing/typing.h"

namespace corvel {

/// Belongs to a window, as do the parts that it asks.
class NextTerminal {
 public:
  NextTerminal(Connections& connections, const ShownPane& shown, const Pauses& pauses,
               Typing& typing)
      : connections_(connections), shown_(shown), pauses_(pauses), typing_(typing) {}

  /// The server whose terminal the user waits for, or else is in. Only the loss of this one matters
  /// to them.
  SlotId server() const {
    return typing_.awaits_another() ? typing_.server() : connections_.current().id;
  }

  // ---- Steps ----

  /// The pane from which they lead on. Without an id while none is shown.
  ServerPane here() const;
  /// Where the step leads, over the panes of all servers. None where it leads nowhere.
  std::optional<ServerPane> after(const InputItem& step) const;
  /// The same, but none where the current connection's worker finds the pane by itself.
  std::optional<ServerPane> after_over_servers(const InputItem& step) const;
  /// Where the user goes after the shell of the shown terminal has ended: to another one of the
  /// same space, if there is one.
  std::optional<ServerPane> after_end() const;

  // ---- Asking for it ----

  /// The user goes to another terminal, to `pane` where that is known. Gives the number for the
  /// command that asks for it.
  uint64_t begin(const std::optional<ServerPane>& pane, vantor::Instant now);
  /// The same, and sends that command. False where its server isn't connected.
  bool open(ServerPane pane, vantor::Instant now);
  /// Has the panes beside the shown one kept open, so that a step there is short.
  void keep_warm() const;

 private:
  Connections& connections_;
  const ShownPane& shown_;
  const Pauses& pauses_;
  Typing& typing_;
};

}  // namespace corvel
