// The one way from where terminals come from to the worker that serves them.
//
// Each kind of source has files of its own here, and a line in open_worker.cc.
#pragma once
#include <string>

#include "base/result.h"
#include "corvel/backend/worker_handle.h"
#include "headless/records/source_kind.h"

namespace corvel {

/// Begins to connect; the worker's events tell what comes of it. The error is a text for the
/// user: why there can be no connection to this source. `config_dir` is where it is kept what
/// the user has seen; empty keeps nothing.
base::Result<WorkerHandle> open_worker(const headless::SourceKind& source,
                                       const std::string& config_dir);

}  // namespace corvel
