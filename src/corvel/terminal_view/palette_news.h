// What the open palette is told of its window: the connections with their sessions, the pane that
// is shown, pauses, machines and settings. While it is closed, nothing happens. Main thread only.
#pragma once
#include <optional>
#include <string_view>

#include "corvel/settings/followed_settings.h"
#include "corvel/terminal_view/connections.h"
#include "corvel/terminal_view/machines_behind.h"
#include "corvel/terminal_view/palette_layer.h"
#include "corvel/terminal_view/pauses.h"
#include "corvel/terminal_view/shown_pane.h"

namespace corvel {

/// The pane that is shown is there, and its connection is the current one.
bool is_live(const ShownPane& shown, const Connections& connections);
/// The pane that is shown, for as long as it is there and its connection is the current one.
std::optional<PaneKey> live_pane(const ShownPane& shown, const Connections& connections);
/// Where it is, or was before its end.
PaneSpace space_of(const ShownPane& shown);

struct PaletteNews {
  const PaletteLayer& layer;
  const Connections& connections;
  const ShownPane& shown;
  const Pauses& pauses;
  const MachinesBehind& machines;
  const FollowedSettings& settings;

  /// The current connection is another one, or there anew.
  void tell_server() const;
  /// Its sessions have changed. With a note they have taken the place of a terminal.
  void tell_sessions(std::string_view note = {}) const;
  /// Something about one of the connections has changed.
  void tell_servers() const;
  void tell_pauses() const;
  void tell_settings() const;
};

}  // namespace corvel
