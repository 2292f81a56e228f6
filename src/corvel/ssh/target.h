// Which server the system's SSH client connects to, and as whom. All of it is checked each time,
// because it ends up on a command line.
//
// Errors in this folder are texts for the user.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "headless/records/ssh_profile.h"

namespace corvel {

using headless::profile::SshTarget;

/// Stands for whatever agent the user's session has when `ssh` starts: the path of its socket is
/// often another one after each login.
inline constexpr std::string_view default_ssh_agent = R"(\\.\pipe\openssh-ssh-agent)";

/// An address as it is usually written, without brackets; none where the text is none.
std::optional<std::string> normalize_ip_address(std::string_view text);
/// A host's name in lower case, or an address as it is usually written.
base::Result<std::string> validate_ssh_host(std::string_view text);
base::Result<uint16_t> parse_ssh_port(std::string_view text);
base::Result<> validate_ssh_user(std::string_view text);

/// Whether all of it can be used as it stands.
base::Result<> validate_ssh_target(const SshTarget& target);

}  // namespace corvel
