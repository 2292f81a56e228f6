// The pane that a window shows and types into.
#pragma once
#include <cstdint>
#include <memory>

#include "corvel/backend/pane_in_use.h"
#include "corvel/backend/session_event.h"

namespace corvel {

struct ActivePane {
  explicit ActivePane(SessionEvent::TerminalOpened opened);

  ProjectedRow row;
  /// A higher number each time that the pane is opened: keys that were meant for an earlier opening
  /// are recognised by theirs, and dropped.
  uint64_t epoch;
  std::shared_ptr<headless::GlassPane> glass;
  std::shared_ptr<headless::WakeSignal> wake;
  BrainHandle brain;
  PaneMeta meta;

  ActivePaneKey key() const { return {epoch, {brain->key, row.instance_uuid, row.pane_id}}; }
  PaneInUse in_use() const { return {key(), glass, brain}; }
  headless::Terminal& terminal() const { return glass->terminal(); }
  /// Asked before every use: the pane may end, and the connection may be lost, at any time.
  bool still_attached() const;
};

}  // namespace corvel
