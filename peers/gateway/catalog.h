// The machines that a gateway leads to.
#pragma once
#include <optional>
#include <string>

#include "headless/records/gateway.h"
#include "peers/gateway/gateway.h"

namespace gateway {

headless::gateway::Catalog make_catalog(const Options& options);

/// The brain that the place leads to; none where the catalog doesn't list exactly this one.
std::optional<std::string> find_instance(const Options& options, const headless::Route& place);

}  // namespace gateway
