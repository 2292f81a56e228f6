// What of the status bar fits into its window.
#pragma once
#include <chrono>
#include <cstdint>
#include <optional>

#include "corvel/status_bar/fit_text.h"
#include "corvel/status_bar/status_chip.h"
#include "corvel/status_bar/status_facts.h"

namespace corvel {

struct StatusRow {
  StatusChipRows chips;
  /// After so long the agent's text says something else, because it moves or is older.
  std::optional<std::chrono::seconds> changes_after;
};

/// Leaves out and shortens until the row fits: first what can be missed, last where one is.
/// `now` is in seconds since 1970.
StatusRow fit_status_row(const StatusFacts& facts, uint64_t now, const MeasureText& measure);

/// What a chip takes in the row, with the gap behind it.
float chip_width(const StatusChip& chip, bool icons, const MeasureText& measure);

}  // namespace corvel
