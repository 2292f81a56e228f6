// From one terminal view to another in the same window: to a machine behind the server that the
// user looks at, and back.
#pragma once
#include <memory>
#include <string>
#include <variant>

#include "corvel/backend/worker_handle.h"
#include "headless/records/gateway.h"
#include "headless/records/pool.h"
#include "headless/records/source_kind.h"

namespace corvel {

/// A machine that the user has chosen, and the worker that has got there.
struct MachineVisit {
  headless::SourceKind source;
  WorkerHandle worker;
  /// The list that it was chosen from.
  std::shared_ptr<const headless::gateway::Catalog> machines;
};

/// What a view asks of its window, which shows one view at a time.
struct ViewStep {
  /// Back to the view that waits behind this one. The notice says why, unless the user wanted it.
  struct GoBack {
    std::string notice;
  };
  /// The user has begun to work in this view, so the one that waits behind it can go.
  struct Stay {};

  /// Terminals of another server, in the place of all that is open.
  struct OpenServer {
    headless::PoolEntry server;
  };

  /// A machine takes the place of the view, which waits unless it shows a machine itself.
  std::variant<MachineVisit, GoBack, Stay, OpenServer> what;
};

}  // namespace corvel
