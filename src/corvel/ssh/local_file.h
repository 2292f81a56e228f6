// The files that decide how SSH logs in: configuration, keys, agents. A path must name a plain file
// that nobody can swap for another one: it is absolute, and no link is followed on the way, except
// to the home folder itself.
#pragma once
#include <string>
#include <string_view>

#include "base/result.h"
#include "platform/os/disk.h"

namespace corvel {

/// Is it a path that can be used at all? Looks at the text alone.
base::Result<> check_ssh_path(std::string_view path);

enum class AgentPipes { Refused, Allowed };
/// The same for a path that becomes part of an `ssh` option, where some signs have a meaning.
base::Result<> check_ssh_option_path(std::string_view path, AgentPipes pipes = AgentPipes::Refused);

/// The path of `~/.ssh`, which need not be there but is no link.
base::Result<std::string> check_ssh_dir(const std::string& home);

/// A path as the user writes it: "~/" begins at their home folder.
std::string expand_home(std::string_view path, const std::string& home);

/// What lies there. "Not found" where nothing does.
base::Result<platform::FileInfo> local_file_info(std::string_view path);

/// A small text file with a single name.
base::Result<std::string> read_ssh_file(std::string_view path, size_t limit);

}  // namespace corvel
