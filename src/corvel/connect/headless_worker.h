// Workers for the brains of servers: paired gateways, and servers that are reached over SSH.
#pragma once
#include <string>

#include "corvel/backend/worker_handle.h"
#include "headless/records/invitation.h"
#include "headless/records/source_kind.h"

namespace corvel {

/// A worker for a `FarWss` or `FarSsh`.
WorkerHandle spawn_headless_worker(headless::SourceKind source, std::string config_dir);

/// Pairs with the server that the user was invited to, and connects to it. Somebody there has to
/// let this client in. From then on the server is in the list, and the handle's target names it.
WorkerHandle spawn_pairing_worker(headless::PairingInvitation invitation, std::string config_dir);

}  // namespace corvel
