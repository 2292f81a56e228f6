// The machines that a server leads to: their list, and a worker for each that is opened.
#pragma once
#include <memory>
#include <stop_token>
#include <string>

#include "base/result.h"
#include "corvel/backend/worker_handle.h"
#include "headless/records/gateway.h"
#include "headless/records/source_kind.h"

namespace corvel {

/// A worker for a machine that the pool keeps. The machine is looked up in the server's list first.
WorkerHandle spawn_fleet_pool_worker(headless::FleetPlace source, std::string config_dir);

// ---- For a machine of a list that somebody looks at ----
//
// Both wait for the server, so call them in the background. They return as soon as `cancel` is
// requested. Errors are texts for the user.

base::Result<headless::gateway::Catalog> list_fleet_machines(
    const std::shared_ptr<const FarTarget>& parent, std::stop_token cancel);

/// The session is open when this returns, and the handle's first events tell of it. The place
/// "local" is the server itself.
base::Result<WorkerHandle> spawn_fleet_place_worker(std::shared_ptr<const FarTarget> parent,
                                                    headless::gateway::Place place,
                                                    std::stop_token cancel);

}  // namespace corvel
