// The public half of the key that a user logs in with: a new account on a server lets it in.
#pragma once
#include "corvel/ssh/pinned_host_key.h"
#include "corvel/ssh/target.h"

namespace corvel {

/// From the file beside the private key. Keys of users have the same form as those of servers. The
/// error is a text for the user.
base::Result<HostKey> read_identity_public_key(const SshTarget& target);

}  // namespace corvel
