// Names the terminal pane that a command, an event or a result is about.
#pragma once
#include <cstdint>

#include "headless/records/pane_key.h"

namespace corvel {

using headless::PaneKey;

/// The pane that a window shows, at one attachment: after the pane was attached anew,
/// keys that were taken before are no longer equal to its key.
struct ActivePaneKey {
  uint64_t epoch = 0;
  PaneKey pane;
  friend bool operator==(const ActivePaneKey&, const ActivePaneKey&) = default;
};

}  // namespace corvel
