// Makes an account ready for a service that goes on when nobody is logged in:
//
//   TRY(prepare_service_owner(run, root, "deck", public_key, stop));   // a new one
//   TRY(run_persistence_op(run, target, uid, stop));                   // one that is there
//
// Each call waits for the server. Errors are texts for the user.
#pragma once
#include "corvel/provision/provision_target.h"

namespace corvel {

/// `root` is the server's, as a probe has confirmed it. The new account lets this key in, and no
/// password.
base::Result<> prepare_service_owner(const RunOnServer& run, const ProvisionTarget& root,
                                     std::string_view login, std::string_view public_key,
                                     const std::stop_token& stop);

/// `uid` is the owner that the user has seen.
base::Result<> run_persistence_op(const RunOnServer& run, const ProvisionTarget& target,
                                  uint32_t uid, const std::stop_token& stop);

}  // namespace corvel
