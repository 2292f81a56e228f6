// After a server has revoked this client.
#pragma once
#include <string>

#include "base/result.h"
#include "headless/records/ssh_profile.h"

namespace corvel {

/// Ends this client's connections to the server, and forgets the key and the terminals that it had
/// there. Gives the entry as it is saved now. Waits up to 10 s for others who write.
base::Result<headless::profile::Entry> drop_pairing(const std::string& config_dir,
                                                    const headless::profile::Entry& entry);

}  // namespace corvel
