// Looks at the service of a headless server and changes it, as the server's unprivileged owner:
//
//   State before = TRY(run_service_op(run, profile, {}, stop));
//   State after = TRY(run_service_op(run, profile, {ServiceVerb::Stop, *guard}, stop));
//
// A change carries the guard of the state that the user has seen, and is refused when anything is
// different by then. Errors are texts for the user.
#pragma once
#include <optional>
#include <stop_token>
#include <string>

#include "corvel/provision/run_on_server.h"
#include "headless/records/admin_step.h"
#include "headless/records/service_state.h"

namespace corvel {

using headless::admin::ServiceVerb;

struct ServiceOp {
  /// None only looks.
  std::optional<ServiceVerb> verb;
  std::string guard;
};
/// Gives the state afterwards, which always has its `details`.
base::Result<headless::service::State> run_service_op(const RunOnServer& run,
                                                      const headless::profile::Entry& entry,
                                                      const ServiceOp& op,
                                                      const std::stop_token& stop);

base::Result<std::string> inspection_guard(const headless::service::State& state);

/// As a server names the channel that its releases come from.
std::string release_source_label(const headless::profile::Channel& channel);

/// Fails where releases of this source mustn't go there. Gives the guard that the change carries.
base::Result<std::string> check_for_change(const headless::service::State& state,
                                           const headless::profile::Entry& entry,
                                           const headless::profile::Source& source);
/// Whether a planned delivery still fits.
base::Result<> check_plan(const headless::admin::Delivery& plan,
                          const headless::profile::Entry& entry,
                          const headless::service::State& state);

/// Refuses the official release 0.5.50: no client can manage its servers. All others pass.
base::Result<> check_manageable(const headless::profile::Source& source, std::string_view version,
                                const headless::profile::Entry& entry, bool is_installed);

/// Whether the release is newer than all that the server has, was offered and waits for.
bool is_newer_than_all(std::string_view version, const headless::service::Details& details);

}  // namespace corvel
