/*
 * Turns what a user typed into a server, a login name, a key file and an agent. With a user, as in
 * "me@host", the text is a direct address and gets an empty profile; without one, it's a name to
 * look up in the SSH configuration. Both ways meet in resolve_identity_and_agent, which fills the
 * gaps and validates the target before it's returned.
 */
#include "corvel/ssh/resolve.h"

#include <algorithm>

#include "base/result.h"
#include "corvel/ssh/local_file.h"
#include "platform/os/path.h"

namespace corvel {

using base::ErrorKind;
using base::refuse;
using base::Result;

namespace {

/// "[::1]" or "[::1]:22"
Result<SshEntry> parse_bracketed(std::string_view address) {
  size_t end = address.find(']');
  if (end == address.npos) return refuse("Missing ] in SSH IPv6 address");
  // For "[::1]:22", end is 4, so this takes 3 characters and leaves ":22" as the rest.
  auto host = normalize_ip_address(address.substr(1, end - 1));
  if (!host) return refuse("Invalid SSH IPv6 address");
  SshEntry entry{.host = *std::move(host)};
  std::string_view rest = address.substr(end + 1);
  if (rest.empty()) return entry;
  if (!rest.starts_with(':')) return refuse("Unexpected text after IPv6 address");
  entry.port = TRY(parse_ssh_port(rest.substr(1)));
  return entry;
}

/// "host", "host:22" or "::1"
Result<SshEntry> parse_address(std::string_view address) {
  if (address.starts_with('[')) return parse_bracketed(address);
  size_t colon = address.find(':');
  // "::1" has colons but is an address as a whole, so that must be tried before anything is cut
  // off as a port.
  if (colon == address.npos || normalize_ip_address(address))
    return SshEntry{.host = TRY(validate_ssh_host(address))};
  uint16_t port = TRY(parse_ssh_port(address.substr(colon + 1)));
  return SshEntry{.host = TRY(validate_ssh_host(address.substr(0, colon))), .port = port};
}

std::optional<std::string> choose_agent(const SshProfile& profile, const std::string& home) {
  bool has_key = profile.identity_file && profile.identity_file != "none";
  // A key file and no word of an agent means the key alone.
  if (!profile.identity_agent && has_key) return std::nullopt;
  std::string agent = profile.identity_agent.value_or("SSH_AUTH_SOCK");
  if (agent == "none") return std::nullopt;
  if (agent == "SSH_AUTH_SOCK" || agent == "$SSH_AUTH_SOCK") return std::string(default_ssh_agent);
  return expand_home(agent, home);
}

/// The one key that lies where `ssh-keygen` puts it.
Result<std::optional<std::string>> find_default_key(const std::string& home) {
  std::string folder = TRY(check_ssh_dir(home));
  std::optional<std::string> found;
  for (const char* name : {"id_ed25519", "id_ecdsa", "id_rsa"}) {
    std::string path = platform::join_path(folder, name);
    auto info = local_file_info(path);
    // Just a missing file is passed over. Anything else that can't be checked, or isn't a plain
    // file, stops the search, as skipping it might silently pick another key.
    if (!info && info.error().kind == ErrorKind::NotFound) continue;
    if (!info || info->kind != platform::FileKind::File)
      return refuse("Не удалось проверить локальный путь ключа SSH");
    if (found)
      return refuse("Обнаружено несколько ключей SSH. Укажите один IdentityFile в профиле Host");
    found = std::move(path);
  }
  return found;
}

Result<std::optional<std::string>> choose_identity(const SshProfile& profile,
                                                   const std::string& home) {
  // "none" is a setting and not a path, so it mustn't reach expand_home.
  if (profile.identity_file == "none") return std::nullopt;
  if (profile.identity_file) return expand_home(*profile.identity_file, home);
  bool agent_has_keys = profile.identity_agent && profile.identity_agent != "none";
  // Keys held by the agent will do, unless the profile limits it to identity files; then a default
  // one is looked for.
  if (agent_has_keys && !profile.identities_only.value_or(false)) return std::nullopt;
  return find_default_key(home);
}

}  // namespace

Result<SshEntry> parse_ssh_entry(std::string_view text) {
  size_t at = text.find('@');
  if (at == text.npos) return parse_address(text);
  std::string_view user = text.substr(0, at);
  TRY(validate_ssh_user(user));
  SshEntry entry = TRY(parse_address(text.substr(at + 1)));
  entry.user = user;
  return entry;
}

Result<SshTarget> resolve_ssh_entry(std::string_view text, const std::string& home) {
  SshEntry entry = TRY(parse_ssh_entry(text));
  if (entry.user) return resolve_identity_and_agent(entry, {}, home);
  // A port belongs to an address, and without a user this is a name whose port its profile gives.
  if (entry.port) return refuse("Укажите Host или user@host:port");
  SshConfig config = TRY(SshConfig::read(home));
  return resolve_identity_and_agent(entry, TRY(config.lookup(entry.host)), home);
}

Result<SshTarget> resolve_identity_and_agent(const SshEntry& entry, const SshProfile& profile,
                                             const std::string& home) {
  const auto& user = entry.user ? entry.user : profile.user;
  if (!user) return refuse("Укажите User в SSH-профиле");
  // The profile's host name replaces the entered one, but an entered port goes before the
  // profile's, with 22 as the last resort.
  SshTarget target{
      .host = profile.host_name.value_or(entry.host),
      .port = entry.port ? *entry.port : profile.port.value_or(22),
      .login = *user,
      .identity = TRY(choose_identity(profile, home)),
      .agent = choose_agent(profile, home),
  };
  bool needs_key = profile.identities_only.value_or(false) || profile.identity_agent == "none";
  if (!target.identity && needs_key) return refuse("Для этого профиля требуется IdentityFile");
  TRY(validate_ssh_target(target));
  return target;
}

}  // namespace corvel
