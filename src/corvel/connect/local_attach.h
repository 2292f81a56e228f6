// Workers for the brains of this machine, and the way to them.
#pragma once
#include <memory>
#include <string>

#include "base/result.h"
#include "corvel/backend/attach_session.h"
#include "corvel/backend/worker_handle.h"
#include "headless/records/source_kind.h"

namespace corvel {

/// Connects to the brain with this name, or to the usual one where the name is empty. It tries
/// once. `config_dir` is where it is kept what the user has seen; empty keeps nothing.
WorkerHandle spawn_local_attach(std::string instance, std::string config_dir);

/// What forgetting this source revokes; empty where it isn't a brain on this machine.
std::string local_access_key(const headless::SourceKind& source);

/// The same as spawn_local_attach(), but for a source, and without a status on the way. A brain in
/// WSL is refused, because that could start its distribution.
WorkerHandle spawn_existing_attach(headless::SourceKind source, std::string config_dir);

/// Connects on the caller's thread, without a worker. Returns within 20 ms of being cancelled, even
/// if the brain is silent. `resend` is what the connection before left unconfirmed. Errors are
/// texts for the user.
base::Result<NamedSession> connect_existing_mux(const headless::SourceKind& source,
                                                const std::string& config_dir,
                                                const CancelProbe& cancelled,
                                                std::shared_ptr<headless::ResendStore> resend = {});

}  // namespace corvel
