// The machines that a gateway leads to, and what their panes are doing.
#pragma once
#include "headless/records/gateway.h"
#include "peers/gateway/gateway.h"

namespace gateway {

/// Asks the brains that run for their panes.
headless::gateway::Catalog make_catalog(const Options& options);

/// The brain that the place leads to; none where the catalog doesn't list exactly this one.
std::optional<std::string> find_instance(const Options& options, const headless::Route& place);

}  // namespace gateway
