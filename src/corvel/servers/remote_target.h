// A place for terminals in one word, as people write it: "wsl:Debian", "ssh:me@example.org:2222",
// "ssh:alias".
#pragma once
#include <string>
#include <string_view>
#include <variant>

#include "base/result.h"
#include "corvel/ssh/resolve.h"

namespace corvel {

struct WslDistro {
  std::string name;
  friend bool operator==(const WslDistro&, const WslDistro&) = default;
};
using RemoteTarget = std::variant<WslDistro, SshEntry>;

/// The error is a text for the user.
base::Result<RemoteTarget> parse_remote_target(std::string_view text);

}  // namespace corvel
