// The headless servers that the user manages over SSH: `headless-ssh-v1.json`, and a key file for
// each gateway among them that this client is paired with.
//
// Readers take no lock. Errors are texts for the user.
#pragma once
#include <functional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "corvel/servers/server_list_file.h"
#include "headless/records/ssh_profile.h"

namespace corvel {

namespace profile = headless::profile;

/// The file of all profiles.
std::string management_profiles_path(const std::string& config_dir);

/// "Профиль SSH изменён или недоступен. Откройте список заново."
std::unexpected<base::Error> ssh_profile_changed();

// ---- Checks ----

/// Every connection as the owner begins with it.
base::Result<> validate_owner_target(const profile::Address& route);
/// The name of a host in the user's SSH configuration.
base::Result<> validate_profile_alias(std::string_view alias);
/// A gateway that listens on its server's own loopback address, at the route's port.
base::Result<> validate_route_endpoint(const profile::Pair& pair, uint16_t port);

/// Is the profile still the saved one, and does it lead to exactly this place?
base::Result<> check_profile_endpoint(const std::string& config_dir, const profile::Entry& held,
                                      const profile::SshTarget& target, std::string_view instance,
                                      uint16_t port);
/// A server that shows another key than the one saved for its address is refused.
base::Result<> find_profile_for_target(const std::string& config_dir,
                                       const profile::SshTarget& target,
                                       const headless::HostKey& key);

// ---- Reading ----

/// Every profile is checked. Empty when there is no file.
base::Result<profile::Catalogue> read_management_profiles(const std::string& config_dir);
base::Result<profile::Entry> find_management_profile(const std::string& config_dir,
                                                     std::string_view route_id);
/// The key for a gateway, if it was issued for this route.
base::Result<profile::Key> read_profile_key_file(const std::string& config_dir,
                                                 const profile::Address& route,
                                                 const profile::Pair& pair);

// ---- Writing ----

base::Result<> write_ssh_profiles_file(const ServerListLock& lock,
                                       const profile::Catalogue& catalogue);
/// Fails where another window has changed the entry since.
base::Result<> replace_management_entry(const ServerListLock& lock, const profile::Entry& expected,
                                        profile::Entry replacement);
base::Result<> save_management_profile_locked(const std::string& config_dir,
                                              const profile::Entry& expected,
                                              profile::Entry replacement);
base::Result<> write_pair_route_record(const ServerListLock& lock, const profile::Key& key);
base::Result<> remove_pair_key_file(const ServerListLock& lock, std::string_view pair_id);

/// Keeps the key that a gateway has issued, and makes the gateway the entry's own in place of an
/// earlier one. Waits up to 10 s for others who write.
base::Result<> store_pairing(const std::string& config_dir, const profile::Entry& entry,
                             const profile::Pair& gateway, std::string_view token,
                             const std::function<bool()>& cancelled);

/// Removes all that the client keeps about the server, and ends its connections.
base::Result<> forget_management_profile(const std::string& config_dir,
                                         const profile::Entry& entry);

}  // namespace corvel
