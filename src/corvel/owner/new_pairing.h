// What a user has agreed to: this client is to be paired with the gateway of a server that they
// manage over SSH.
#pragma once
#include <string>

#include "headless/records/ssh_profile.h"

namespace corvel {

struct NewPairing {
  /// The profile, as it is saved.
  headless::profile::Entry profile;
  /// The gateway, with a new id for this client.
  headless::profile::Pair gateway;
  /// The id of the gateway's run that the user has looked at.
  std::string boot;
  /// This client may read files, too.
  bool read = false;
};

}  // namespace corvel
