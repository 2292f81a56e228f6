#include "corvel/backend/pane_steps.h"

#include <algorithm>

namespace corvel {

PanePlace place_of(const ProjectedRow& row) {
  return {row.instance_uuid, row.space_id, row.tab_id, row.pane_id};
}

std::vector<PanePlace> places_of(const std::vector<ProjectedRow>& rows) {
  std::vector<PanePlace> places;
  places.reserve(rows.size());
  for (const ProjectedRow& row : rows) places.push_back(place_of(row));
  return places;
}

size_t step_unpaused(const std::vector<bool>& paused, size_t current, int64_t step) {
  std::vector<size_t> candidates;
  for (size_t i = 0; i < paused.size(); ++i) {
    if (!paused[i]) candidates.push_back(i);
  }
  if (candidates.empty()) return current;
  if (paused[current] && step == 0) return current;
  // The first candidate from here on; one step further than this is a step from here, unless
  // here is a paused pane: then this one is the step.
  auto count = static_cast<int64_t>(candidates.size());
  int64_t here = std::ranges::lower_bound(candidates, current) - candidates.begin();
  if (paused[current] && step > 0) --step;
  int64_t place = (here + step % count + count) % count;
  return candidates[static_cast<size_t>(place)];
}

}  // namespace corvel
