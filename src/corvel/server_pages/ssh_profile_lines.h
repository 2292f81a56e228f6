// How pages tell by which SSH profile a server is reached.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "corvel/server_pages/manage_page.h"

namespace corvel {

/// Its name, where it has one, its key file and its agent: a line for each.
std::vector<std::string> describe_ssh_target(const std::optional<std::string>& name,
                                             const headless::profile::SshTarget& target);

/// Adds these lines, and the action to choose another profile.
void ssh_profile_choice_label(ManagePage& page, const headless::profile::Entry& profile);

}  // namespace corvel
