// The brain on this machine.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "headless/mux/transport.h"
#include "platform/os/socket.h"

namespace headless {

/// 1 to 48 letters, digits, "_", "." or "-"; the error tells what is wrong with another name.
base::Result<> validate_instance_name(std::string_view name);
/// `ONDREL_MUX_INSTANCE`, or "main" where it isn't set.
base::Result<std::string> mux_instance_name();

/// The instance to use and the full name of its pipe: the given one, or where it
/// is missing or empty, the one above.
struct LocalMuxPipe {
  std::string instance;
  std::string name;
};
base::Result<LocalMuxPipe> local_mux_pipe_name(std::optional<std::string_view> instance = {});

struct LocalMuxSocket {
  std::string instance;
  platform::Socket socket;
};
/// Connects, after a check that nobody but this user can be at the other end.
base::Result<LocalMuxSocket> connect_local_mux(std::optional<std::string_view> instance = {});

/// A connected socket as the pipe under a connection, with the place for pasted
/// images that belongs to it, if there is one.
std::shared_ptr<MuxTransport> socket_transport(platform::Socket socket,
                                               std::shared_ptr<AttachmentStore> side = {});

}  // namespace headless
