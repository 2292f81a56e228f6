// The account on a server that is looked at and changed, and how a program there is asked:
//
//   RunOnServer run = TRY(run_over_ssh());
//   Probe probe = TRY(run_probe_op(run, {.target = target, .key = key, .port = 7000}, stop));
//
// Each call waits for the server, so make it in the background. Errors are texts for the user, and
// nothing is tried twice: after one, nobody knows what the server did.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json/value.h"
#include "corvel/provision/run_on_server.h"
#include "headless/records/service_state.h"

namespace corvel {

using headless::service::Probe;

struct ProvisionTarget {
  SshTarget target;
  HostKey key;
  std::string instance;
  /// The gateway's, on the server's loopback address.
  uint16_t port = 0;
  /// The owner of the service, once a probe has confirmed it.
  std::optional<uint32_t> uid;
};
/// The target of a saved profile, whose owner is confirmed.
ProvisionTarget provision_target(const headless::profile::Address& route);

/// Who the account is, on what machine, and what is installed there. Changes nothing.
base::Result<Probe> run_probe_op(const RunOnServer& run, const ProvisionTarget& target,
                                 const std::stop_token& stop);

// ---- For changes ----

/// What every request begins with.
json::Object build_provision_request(const ProvisionTarget& target, std::string_view op);

/// The parts of `body` follow the request.
base::Result<> run_helper_op(const RunOnServer& run, const ProvisionTarget& target,
                             const json::Object& request, std::span<const std::string_view> body,
                             const std::stop_token& stop);

/// A program's refusal in the user's words. `release` is the one that was to be installed.
std::string explain_helper_refusal(std::string_view refusal, std::string_view op,
                                   const std::optional<std::string>& release);

}  // namespace corvel
