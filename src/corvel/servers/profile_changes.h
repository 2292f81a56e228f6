// Changes of the saved SSH profiles that pages ask for. Each is made whole or not at all, and
// refused where another window has changed the profile meanwhile.
//
// Errors are texts for the user.
#pragma once
#include <functional>
#include <optional>
#include <string>

#include "corvel/servers/ssh_profiles.h"

namespace corvel {

/// Fails unless exactly this profile is saved: everything that a page offers begins with it.
base::Result<> check_saved_profile(const std::string& config_dir, const profile::Entry& profile);

/// Saves a server that the user has come to trust, and gives it its id. Where the same one is saved
/// already, that one is given.
base::Result<profile::Entry> add_management_profile(const std::string& config_dir,
                                                    profile::Address route,
                                                    std::optional<std::string> alias);

/// Saves another login for the same account. Only alias, identity and agent may differ.
base::Result<> replace_profile_login(const std::string& config_dir, const profile::Entry& saved,
                                     const profile::Entry& replacement,
                                     const std::function<bool()>& cancelled);

/// Drops the pairing with its key and ends its connections, once the server doesn't know this
/// client any more. Waits up to 10 s for others who write. Gives the profile as it is now.
base::Result<profile::Entry> drop_pairing(const std::string& config_dir,
                                          const profile::Entry& profile);

}  // namespace corvel
