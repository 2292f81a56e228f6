/*
 * Replaces a row's contents by a notice, finds chips by kind, and tells chips about activity from
 * those about looks. The row's widths use that split for the gap between the groups.
 */
#include "corvel/status_bar/status_chip.h"

#include <algorithm>

namespace corvel {

void StatusChipRows::show_notice(std::string_view text) {
  // This removes an earlier notice too, so calling it again replaces the text; fit_status_row
  // relies on that.
  std::erase_if(lead, [](const StatusChip& chip) { return chip.kind != StatusChipKind::Paused; });
  lead.push_back({.text = std::string(text),
                  .spans = {},
                  .action = StatusChipAction::OpenSettings,
                  .kind = StatusChipKind::Notice});
  directory_chip.reset();
  agent_chip.reset();
  std::erase_if(chips, [](const StatusChip& chip) { return chip.kind != StatusChipKind::Theme; });
}

static const StatusChip* find(const std::vector<StatusChip>& chips, StatusChipKind kind) {
  auto found = std::ranges::find(chips, kind, &StatusChip::kind);
  return found == chips.end() ? nullptr : &*found;
}

const StatusChip* StatusChipRows::find_kind(StatusChipKind kind) const {
  // The first match from left to right wins. The pointer leads into the row itself and is good
  // only until the row changes.
  if (const StatusChip* chip = find(lead, kind)) return chip;
  for (const auto* chip : {&directory_chip, &agent_chip})
    if (*chip && (*chip)->kind == kind) return &**chip;
  return find(chips, kind);
}

bool is_activity(StatusChipKind kind) {
  return kind == StatusChipKind::Scrollback || kind == StatusChipKind::NeedsYou ||
         kind == StatusChipKind::Resume;
}

bool chips_have_both_groups(const std::vector<StatusChip>& chips) {
  auto activity = std::ranges::count_if(chips, is_activity, &StatusChip::kind);
  // True if some chips, but not all, are about activity; false for an empty row.
  return activity > 0 && static_cast<size_t>(activity) < chips.size();
}

}  // namespace corvel
