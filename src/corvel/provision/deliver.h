// Sends a verified release to a server, which checks every byte again before it keeps any.
#pragma once
#include <stop_token>

#include "corvel/provision/provision_target.h"
#include "headless/release/managed_release.h"

namespace corvel {

enum class DeliveryKind {
  Install,  // the first release there: it is started
  Stage,    // a newer one waits until nobody works there
};

/// The error is a text for the user.
base::Result<> deliver_verified_pair(const RunOnServer& run, const ProvisionTarget& target,
                                     DeliveryKind kind, const headless::ManagedRelease& release,
                                     const headless::OfficialReleases& official,
                                     const std::stop_token& stop);

}  // namespace corvel
