// Finds the hosts of the user's SSH configuration by a name, a login or an address.
#pragma once
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "corvel/server_pages/manage_page.h"

namespace corvel {

/// A page with an action for each that was found. `replace` is the server that is to be reached by
/// one of them from now on. The error is a text for the user.
base::Result<ManagePage> find_local_profiles(const std::string& home, std::string_view text,
                                             const std::optional<headless::profile::Entry>& replace,
                                             const std::stop_token& stop);

}  // namespace corvel
