// Asks a server for its key without any program: begins an SSH connection, and ends it as soon as
// the key has come. For servers that insist on a key exchange which the installed client doesn't
// know.
#pragma once
#include <string>

#include "corvel/ssh/deadline.h"
#include "corvel/ssh/pinned_host_key.h"
#include "corvel/ssh/target.h"

namespace corvel {

base::Result<HostKey> ask_host_key(const SshTarget& target, const SshDeadline& deadline);

}  // namespace corvel
