/*
 * Chooses the kind of place by a case-sensitive prefix; `parse_ssh_entry` judges the rest of an
 * `ssh:` text.
 */
#include "corvel/servers/remote_target.h"

#include "corvel/servers/source.h"

namespace corvel {

base::Result<RemoteTarget> parse_remote_target(std::string_view text) {
  constexpr std::string_view wsl = "wsl:";
  constexpr std::string_view ssh = "ssh:";
  if (text.starts_with(ssh)) return TRY(parse_ssh_entry(text.substr(ssh.size())));
  if (!text.starts_with(wsl)) {
    return base::fail(base::ErrorKind::InvalidData,
                      "Expected wsl:<distro> or ssh:<alias|user@host[:port]>");
  }
  std::string_view distro = text.substr(wsl.size());
  // The name is checked before it is copied, so "wsl:" with nothing after it fails here.
  TRY(validate_wsl_distro(distro));
  return WslDistro{std::string(distro)};
}

}  // namespace corvel
