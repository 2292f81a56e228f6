// The part of the user's `~/.ssh/config` that Corvel understands: plain hosts with an address, a
// login and a key. Whatever else would apply to a host is refused, not ignored: the connection
// would not be the one that the user has described.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"

namespace corvel {

/// What the configuration says about one host.
struct SshProfile {
  /// The name by which it was looked up, in lower case.
  std::string name;
  std::optional<std::string> host_name;
  std::optional<std::string> user;
  std::optional<uint16_t> port;
  // As they are written in the file.
  std::optional<std::string> identity_file;
  std::optional<std::string> identity_agent;
  std::optional<bool> identities_only;
};

class SshConfig {
 public:
  /// Reads the file and what it includes.
  static base::Result<SshConfig> read(const std::string& home);
  base::Result<SshProfile> lookup(std::string_view alias) const;
  /// The hosts that have a section of their own, in alphabetical order.
  std::vector<std::string> host_names() const;

 private:
  friend class SshConfigReader;
  using Option = std::pair<std::string, std::string>;  // the keyword in lower case

  /// The options between two lines that begin with "Host", in the order of the files.
  std::vector<std::vector<Option>> sections_;
  /// The sections that apply to a host, and those that apply to all, which are under "*".
  std::map<std::string, std::vector<size_t>, std::less<>> hosts_;
};

/// A line's keyword and its argument; none for a comment.
std::optional<std::pair<std::string_view, std::string_view>> parse_ssh_config_line(
    std::string_view line);

}  // namespace corvel
