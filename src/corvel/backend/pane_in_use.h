// The pane that somebody works in, for what acts on it outside of its window. Keeps it alive.
#pragma once
#include <memory>

#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/connected_brain.h"
#include "headless/terminal/glass_pane.h"

namespace corvel {

struct PaneInUse {
  ActivePaneKey key;
  std::shared_ptr<headless::GlassPane> glass;
  BrainHandle brain;

  friend bool operator==(const PaneInUse&, const PaneInUse&) = default;
};

}  // namespace corvel
