// What the ways to another machine need to know of the server that they lead to or through.
#pragma once
#include <memory>
#include <optional>
#include <string>

#include "base/result.h"
#include "corvel/backend/worker_handle.h"
#include "corvel/profile/folder_watcher.h"
#include "headless/records/source_kind.h"
#include "platform/os/wait.h"

namespace corvel {

/// The server of a `FarWss` or `FarSsh`, as it is saved now. Reads files. The error is a text for
/// the user.
base::Result<std::shared_ptr<const FarTarget>> find_far_target(const std::string& config_dir,
                                                               const headless::SourceKind& source);

/// The server's id in the list of servers, or that of the route to it.
const std::string& target_id(const FarTarget& target);
/// Its address: shown until the user gives the server a name.
std::string target_label(const FarTarget& target);
/// What a name that the user gives is kept under.
std::string target_name(const FarTarget& target);
/// The instance that must answer there; none where any will do.
std::optional<std::string> target_instance(const FarTarget& target);

/// Revokes the guard when the server is forgotten or another one takes its place, for as long as
/// the watcher lives.
base::Result<FolderWatcher> watch_far_target(const FarTarget& target,
                                             const std::shared_ptr<AccessGuard>& guard);

/// A wake that is set when the guard is revoked, for calls that wait for the system. It takes the
/// guard's hook.
base::Result<std::shared_ptr<const platform::Wake>> wake_on_revoke(AccessGuard& guard);

/// The guard of a worker, for those who share it.
inline std::shared_ptr<AccessGuard> guard_of(const std::shared_ptr<WorkerState>& state) {
  return {state, &state->guard};
}

}  // namespace corvel
