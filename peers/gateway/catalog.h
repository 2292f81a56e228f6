// The machines that a gateway leads to, and what their panes are doing.
#pragma once
#include "headless/records/gateway.h"
#include "headless/records/owner_captions.h"
#include "peers/gateway/gateway.h"

namespace gateway {

/// Asks the brains that run for their panes. The policy says which of them have captions, and where
/// those are shown.
headless::gateway::Catalog make_catalog(const Options& options,
                                        const headless::owner::Policy& policy);

/// All panes of a place; none where it has no brain.
std::optional<std::vector<headless::owner::PaneSummary>> list_panes(
    const Options& options, const headless::owner::Policy& policy, const std::string& place);

/// The brain that the place leads to; none where the catalog doesn't list exactly this one.
std::optional<std::string> find_instance(const Options& options, const headless::Route& place);

}  // namespace gateway
