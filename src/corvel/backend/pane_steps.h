// Stepping from pane to pane, past those whose tab is paused.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "corvel/backend/projected_session.h"
#include "corvel/settings/paused_tabs.h"

namespace corvel {

/// The names by which pauses know the pane. They lie in the row.
PanePlace place_of(const ProjectedRow& row);
std::vector<PanePlace> places_of(const std::vector<ProjectedRow>& rows);

/// Where so many steps lead from the pane at `current`: forwards, or backwards, and round. From
/// a paused pane the first step goes to the next one that isn't. Where all are paused nobody
/// moves.
size_t step_unpaused(const std::vector<bool>& paused, size_t current, int64_t step);

}  // namespace corvel
