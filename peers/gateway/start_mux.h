// The mux beside a gateway, which has its terminals and outlives it.
#pragma once
#include <string>

#include "base/result.h"

namespace gateway {

/// Starts the one that was installed with us, unless one runs. Another program's makes way if it
/// has no terminals: after an update that is the older one.
base::Result<> start_mux(const std::string& instance);

}  // namespace gateway
