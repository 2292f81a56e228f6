// A brain that the client is connected to, with what its panes and its session share.
#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "headless/mux/connection.h"
#include "headless/mux/open_pane.h"
#include "headless/mux/terminal_target.h"

namespace headless {
class SessionMirror;
}

namespace corvel {

/// Never changes. Shared by the connection's worker and by the windows that show its
/// panes; any thread may use it. A new connection to the same brain is another one.
struct ConnectedBrain {
  headless::TerminalTarget target;
  /// The text key of `target`, "local" for every brain of this machine.
  std::string key;
  /// Grows with every connection of the process.
  uint64_t epoch = 0;
  std::shared_ptr<headless::MuxConnection> connection;
  std::shared_ptr<headless::PaneRegistry> panes;
  std::shared_ptr<headless::ResendStore> resend;
  /// What the brain runs, as far as its worker has heard.
  std::shared_ptr<headless::SessionMirror> session;

  const std::string& instance_uuid() const { return connection->server_hello().instance_uuid; }
};

using BrainHandle = std::shared_ptr<const ConnectedBrain>;

}  // namespace corvel
