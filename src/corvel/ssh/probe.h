// The key that an SSH server shows to whoever asks: a person compares it with what the owner says
// before it is trusted.
#pragma once
#include <string_view>

#include "corvel/ssh/client.h"
#include "corvel/ssh/deadline.h"

namespace corvel {

/// Takes 15 s at most. Of the target only host and port count.
base::Result<HostKey> probe_host_keys(const OpenSshClient& client, const SshTarget& target,
                                      const platform::Wake* cancel);

/// The best key of what `ssh-keyscan` printed about this target.
base::Result<HostKey> read_keyscan_report(std::string_view report, const SshTarget& target);

}  // namespace corvel
