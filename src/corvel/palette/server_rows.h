// The rows that several servers have together: a heading for each, and below it, unless the user
// has folded it, the spaces, tabs and panes that match what is typed.
#pragma once
#include <set>
#include <span>
#include <vector>

#include "corvel/palette/session_rows.h"

namespace corvel {

std::vector<SessionRow> build_server_rows(std::span<const ConnectedServer> servers,
                                          const FilterWords& words,
                                          const std::set<SlotId>& collapsed);

/// Such a space has no row: its pane stands for it.
bool has_one_pane(const SpaceNode& space);

}  // namespace corvel
