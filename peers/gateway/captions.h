// Short texts on what goes on in panes, as other gateways let a language model write them. There is
// none here, and these only repeat what the brain knows: with them somebody can see where a client
// shows captions.
#pragma once
#include "headless/records/gateway.h"
#include "peers/gateway/gateway.h"

namespace gateway {

/// For all panes of the catalog's places. Asks the brains that run.
void add_captions(headless::gateway::Catalog& catalog, const Options& options);

}  // namespace gateway
