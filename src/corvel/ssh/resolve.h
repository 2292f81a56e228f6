// From what somebody enters to the server that it means: "me@example.org:2222", or the name of a
// host in their SSH configuration.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "corvel/ssh/config.h"
#include "corvel/ssh/target.h"

namespace corvel {

struct SshEntry {
  std::string host;
  std::optional<std::string> user;
  std::optional<uint16_t> port;
  friend bool operator==(const SshEntry&, const SshEntry&) = default;
};
base::Result<SshEntry> parse_ssh_entry(std::string_view text);

/// Also finds the key and the agent to log in with. `home` is the user's home folder.
base::Result<SshTarget> resolve_ssh_entry(std::string_view text, const std::string& home);
/// Does so for an entry whose profile is known.
base::Result<SshTarget> resolve_identity_and_agent(const SshEntry& entry, const SshProfile& profile,
                                                   const std::string& home);

}  // namespace corvel
