// The way from an open byte pipe to a session that a worker can run.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/channel.h"
#include "base/result.h"
#include "corvel/backend/session_updates.h"
#include "corvel/backend/session_view.h"
#include "headless/mux/connection.h"
#include "headless/mux/terminal_target.h"
#include "headless/mux/transport.h"

namespace corvel {

/// A brain that has answered our hello.
struct GreetedBrain {
  std::shared_ptr<headless::MuxConnection> connection;
  base::Receiver<headless::ConnectionNotice> notices;

  const std::string& instance() const { return connection->server_hello().instance; }
};
/// The error is "not connected" where nobody answers as a brain, and "invalid data" where one does
/// that speaks another version.
base::Result<GreetedBrain> greet_brain(std::shared_ptr<headless::MuxTransport> transport,
                                       std::string instance);

struct OpenedSession {
  std::unique_ptr<SessionView> view;
  base::Receiver<SessionUpdate> updates;
};

struct SessionRequest {
  headless::TerminalTarget target;
  /// The instance that must answer, empty for the default one; none where any will do.
  std::optional<std::string> instance = std::string();
  /// Where it is kept what the user has seen; empty keeps nothing.
  std::string config_dir;
  /// Typed input of the connection before this one, if there was any.
  std::shared_ptr<headless::ResendStore> resend;
};

/// Asks for the session and works out which of its panes need the user. Waits for the brain,
/// which may take many seconds; whoever can't wait shuts the connection down. Errors are texts
/// for the user, and end the connection.
base::Result<OpenedSession> open_local_session(GreetedBrain brain, const SessionRequest& request);

}  // namespace corvel
