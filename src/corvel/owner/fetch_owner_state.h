// One question to a server in its owner's name, in the oldest version, which every server speaks:
//
//   owner::ResponseV1 state = TRY(fetch_owner_state(run, profile.route, "", owner::ReadSnapshot(),
//                                                   stop));
//
// Pages that manage a server as a whole ask like this. The editor of its settings needs more, and
// has owner_session.h.
#pragma once
#include <stop_token>
#include <string>

#include "corvel/provision/run_on_server.h"
#include "headless/records/owner_state.h"
#include "headless/records/ssh_profile.h"

namespace corvel {

/// `boot` is that of the answer which the action is based on, and empty for `ReadSnapshot`. Waits
/// for the server, 25 s at most. The error is a text for the user.
base::Result<headless::owner::ResponseV1> fetch_owner_state(const RunOnServer& run,
                                                            const headless::profile::Address& route,
                                                            std::string boot,
                                                            headless::owner::Action action,
                                                            const std::stop_token& stop);

}  // namespace corvel
