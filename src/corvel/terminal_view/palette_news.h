// What the open palette is told of its window: the connections with their sessions, the pane that
// is shown, pauses, machines and settings. While it is closed, nothing happens. Main thread only.
#pragma once
#include <string_view>

#include "corvel/settings/followed_settings.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/machines_behind.h"
#include "corvel/terminal_view/palette_layer.h"
#include "corvel/terminal_view/pauses.h"
#include "corvel/terminal_view/shown_pane.h"

namespace corvel {

/// The space where the shown pane is, or was before its end.
PaneSpace space_of(const ShownPane& shown);

struct PaletteNews {
  const PaletteLayer& layer;
  const Connections& connections;
  const ShownPane& shown;
  const Pauses& pauses;
  const MachinesBehind& machines;
  const FollowedSettings& settings;

  /// The user works with another connection now, or the current one has come back.
  void tell_server() const;
  /// The connections, their sessions, their pauses or the shown pane have changed. `note` says why
  /// the list has taken the place of a terminal, if it has.
  void tell_servers(std::string_view note = {}) const;
  void tell_settings() const;

 private:
  SessionList::Active active() const;
};

}  // namespace corvel
