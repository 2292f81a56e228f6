// Where the brain on this machine listens, and the way to it. Elsewhere a local
// brain has a named pipe; here the pipe's name leads to a Unix socket:
//
//   $HOME/.local/state/ondrel/mux/INSTANCE/brain.sock
//   /tmp/ondrel-UID/INSTANCE/brain.sock, where that folder's path has more than 84 bytes
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "platform/os/socket.h"

namespace platform {

struct BrainPlace {
  std::string socket;
  /// The folders that must belong to this user and give nobody else any right,
  /// outermost first. The last one holds the socket.
  std::vector<std::string> private_folders;
};

BrainPlace brain_place(std::string_view instance);

/// The text that stands for this user in the name of a pipe.
std::string user_sid();

/// Connects to the pipe "ondrel-mux.INSTANCE.SID", named without its "\\.\pipe\".
/// Everything typed goes there, so the folders and the user at the other end are
/// checked before the caller can send a byte.
base::Result<Socket> connect_named_pipe(std::string_view name);

}  // namespace platform
