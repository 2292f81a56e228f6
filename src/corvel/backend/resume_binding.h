// The terminal that the next start goes back to, as the client knows it again: the connection
// that leads there, the brain and its run, and the pane.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/sha256.h"
#include "corvel/backend/connected_brain.h"
#include "corvel/backend/worker_handle.h"
#include "headless/records/last_active.h"
#include "headless/records/pool.h"

namespace corvel {

using ResumeBinding = headless::ExactTerminal;

bool is_well_formed(const ResumeBinding& binding);

/// What a binding knows the server by. None where it can't be told.
std::optional<base::Sha256> server_digest(const FarTarget& target);

/// What to remember of a pane that a worker's connection shows. `source` is none where the
/// window has no name for the connection; `pinned`: the pool keeps it. None when the terminal
/// can't be opened again.
std::optional<ResumeBinding> resolve_resume_binding(
    const WorkerHandle& worker, const std::optional<headless::SourceKind>& source, bool pinned,
    const ConnectedBrain& brain, const std::string& pane_id);

/// Is the terminal that was opened the one that was remembered, and may it still be used?
bool matches_entry(const ResumeBinding& remembered, const ResumeBinding& opened,
                   const std::vector<headless::PoolEntry>& pool);

/// Does this very run of the brain still have the pane?
bool matches_live_session(const ResumeBinding& binding, const ConnectedBrain& brain);

}  // namespace corvel
