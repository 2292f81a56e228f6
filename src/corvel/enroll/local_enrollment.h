// How this client gets a key for a server on the same machine.
#pragma once
#include <functional>
#include <string>

#include "base/result.h"
#include "corvel/enroll/stage.h"
#include "headless/records/private_request.h"
#include "headless/records/servers.h"

namespace corvel {

using headless::private_local::Request;

/// Looks the server up. False when it has to be enrolled with the request's invitation, which can't
/// be used a second time.
stage::Step<bool> find_local_key(const std::string& config_dir, const Request& request);

/// Gets the key and keeps it. The owner has to answer the gateway's challenge, which is handed on.
stage::Step<> enroll_private_local(
    const std::string& config_dir, const Request& request,
    const std::function<base::Result<>(const std::string& challenge)>& tell_owner);

inline headless::Server server_of(const Request& request) {
  return {request.id, request.dial, request.fingerprint};
}

}  // namespace corvel
