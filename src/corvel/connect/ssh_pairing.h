// Pairs this client with the gateway of a server that its user manages over SSH.
#pragma once
#include <functional>
#include <optional>
#include <stop_token>
#include <string>

#include "base/result.h"
#include "corvel/backend/worker_handle.h"

namespace corvel {

struct OwnerPairing {
  /// The server's profile with the gateway that is to become its own.
  FarTarget owner;
  /// The token of an invitation that the owner has issued; none once the gateway is paired.
  std::optional<std::string> token;
  /// Has the owner answer the gateway's nonce over SSH.
  std::function<base::Result<>(std::string nonce)> confirm;
};

/// Waits for server and owner, so call it in the background. Afterwards the server opens like any
/// other. The error is a text for the user.
base::Result<> open_headless_ssh_session(OwnerPairing pairing, std::stop_token cancel);

}  // namespace corvel
