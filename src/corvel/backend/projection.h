// Makes rows and trees for windows out of a brain's session.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "corvel/backend/attention/attention_state.h"
#include "corvel/backend/projected_session.h"

namespace headless {
struct DecodedSnapshot;
struct PaneInfo;
struct WorkspaceInfo;
}  // namespace headless

namespace corvel {

/// The folder that a pane works in, as far as its brain knows; else that of its space, which may
/// be null.
std::string pane_directory(const headless::PaneInfo& pane, const headless::WorkspaceInfo* space);

/// A row for each pane that isn't hidden. A pane whose space or tab is unknown has one too.
std::vector<ProjectedRow> project_spaces(const headless::DecodedSnapshot& snapshot,
                                         const std::string& instance_uuid);

/// The whole tree; null where its parts don't fit together, and nothing in it may be acted on.
/// The caller adds the revision and what the brain can do.
std::shared_ptr<ProjectedSession> project_session(const headless::DecodedSnapshot& snapshot,
                                                  const AttentionState& attention, Source source);

}  // namespace corvel
