// Before anybody trusts a server: asks it for its SSH key, so that a person can compare the
// fingerprint.
#pragma once
#include <stop_token>
#include <string>
#include <string_view>

#include "corvel/server_pages/manage_page.h"
#include "corvel/ssh/client.h"

namespace corvel {

// Errors are texts for the user.

/// For the line that somebody has entered.
base::Result<ManagePage> check_ssh_entry(const std::string& config_dir, const OpenSshClient& client,
                                         std::string_view text, const std::stop_token& stop);
/// For a server that is known already, or was found in the SSH configuration.
base::Result<ManagePage> host_key_check_page(const std::string& config_dir,
                                             const OpenSshClient& client,
                                             const AdminRequest::CheckKey& check,
                                             const std::stop_token& stop);

}  // namespace corvel
