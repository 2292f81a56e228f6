// The news of a brain's session, on their way from its connection to the worker.
#pragma once
#include <string>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "base/json/value.h"
#include "base/result.h"
#include "headless/mux/connection.h"

namespace corvel {

struct SessionUpdate {
  /// The whole session anew.
  struct State {
    json::Value data;
  };
  struct Delta {
    json::Value data;
  };
  /// Nothing more will come, for this reason.
  struct Failed {
    std::string reason;
  };

  std::variant<State, Delta, Failed> what;
};

/// A thread that takes a connection's notices at once, however busy the worker is. Those in
/// `taken` come first. It ends with the connection, or when nobody receives any more.
base::Result<base::Receiver<SessionUpdate>> relay_session_updates(
    std::vector<mux_proto::Event> taken, base::Receiver<headless::ConnectionNotice> notices);

}  // namespace corvel
