// What of the status bar fits into its window.
#pragma once
#include <optional>

#include "corvel/status_bar/fit_text.h"
#include "corvel/status_bar/status_chip.h"
#include "corvel/status_bar/status_facts.h"

namespace corvel {

struct StatusRow {
  StatusChipRows chips;
  /// The agent's text moves by a character each second: it wants to be drawn again then.
  bool ticks = false;
};

/// Leaves out and shortens until the row fits: first what can be missed, last where one is.
StatusRow fit_status_row(const StatusFacts& facts, const MeasureText& measure);

/// What a chip takes in the row, with the gap behind it.
float chip_width(const StatusChip& chip, bool icons, const MeasureText& measure);

}  // namespace corvel
