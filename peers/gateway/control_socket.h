// The way to a running gateway for programs of its owner: a Unix socket that takes one request a
// connection, up to the end of what is sent, and gives the reply in the same way.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/thread.h"
#include "platform/os/socket.h"
#include "platform/os/wait.h"

namespace gateway {

/// /run/user/UID, where this user is logged in.
std::string runtime_folder();
/// /run/user/UID/ondrel-gateway/INSTANCE/control.sock
std::string control_socket_path(const std::string& instance);

/// Empty where the gateway refuses.
base::Result<std::string> ask_gateway(const std::string& socket, std::string_view request);

class ControlSocket {
 public:
  /// None: refused.
  using Answer = std::function<std::optional<std::string>(std::string_view request)>;

  /// `answer` is called on a thread of the socket's own, for one request after the other.
  static base::Result<ControlSocket> open(const std::string& path, Answer answer);
  ControlSocket(ControlSocket&&) = default;
  ~ControlSocket();

 private:
  ControlSocket(std::string path, platform::Wake stop)
      : path_(std::move(path)), stop_(std::make_unique<platform::Wake>(std::move(stop))) {}

  std::string path_;
  std::unique_ptr<platform::Wake> stop_;
  base::Thread thread_;
};

}  // namespace gateway
