/*
 * Searches the user's SSH configuration and offers each match as an action that leads to the check
 * of its key. find_local_profiles reads the text, resolves the named hosts one by one, keeps what
 * match accepts and puts exact matches first. Hosts that can't be resolved are counted on the page
 * and don't end the search. Instance and port come from the entered line, or from the profile
 * being replaced, and go into every CheckKey.
 */
#include "corvel/server_jobs/find_profiles.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/ascii.h"
#include "base/decimal.h"
#include "base/trim.h"
#include "corvel/server_jobs/server_line.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/servers/ssh_route.h"
#include "corvel/ssh/local_file.h"
#include "corvel/ssh/resolve.h"
#include "platform/os/path.h"

namespace corvel {

using base::ErrorKind;
using base::Result;

namespace {

/// Of "me@[::1]:22" it is "::1".
std::string_view host_part(std::string_view query) {
  if (size_t at = query.rfind('@'); at != query.npos) query.remove_prefix(at + 1);
  size_t colon = query.rfind(':');
  if (colon != query.npos && base::decimal<uint16_t>(query.substr(colon + 1))) {
    std::string_view host = query.substr(0, colon);
    // A port is cut off only where the rest has no colon or ends in a bracket. For "::1" the last
    // colon leaves ":" in front of a valid number, so the address stays whole.
    if (!host.contains(':') || host.ends_with(']')) query = host;
  }
  constexpr std::string_view brackets = "[]";
  while (!query.empty() && brackets.contains(query.front())) query.remove_prefix(1);
  while (!query.empty() && brackets.contains(query.back())) query.remove_suffix(1);
  return query;
}

struct Found {
  std::string name;
  SshTarget target;
  std::string destination;
  bool is_exact = false;
};

/// None where the host doesn't match.
std::optional<Found> match(std::string name, SshTarget target, std::string_view query) {
  std::string destination = ssh_target_destination(target);
  const std::string lower = base::to_ascii_lower(destination);
  const std::string_view host = host_part(query);
  bool is_exact = name == query || lower == query;
  bool matches = is_exact || name.contains(query) || lower.contains(query) ||
                 (!host.empty() && target.host.contains(host));
  if (!matches) return std::nullopt;
  return Found{std::move(name), std::move(target), std::move(destination), is_exact};
}

/// Where there is no configuration, it names no hosts.
Result<SshConfig> read_config(const std::string& home) {
  auto file = local_file_info(platform::join_path(home, ".ssh/config"));
  // Only a missing file counts as no hosts; after any other failure SshConfig::read still has its
  // say.
  if (!file && file.error().kind == ErrorKind::NotFound) return SshConfig();
  return SshConfig::read(home);
}

Result<SshTarget> usable_target(const SshConfig& config, const std::string& name,
                                const std::string& home) {
  TRY(validate_profile_alias(name));
  return resolve_identity_and_agent({.host = name}, TRY(config.lookup(name)), home);
}

}  // namespace

Result<ManagePage> find_local_profiles(const std::string& home, std::string_view text,
                                       const std::optional<headless::profile::Entry>& replace,
                                       const std::stop_token& stop) {
  ServerLine line;
  if (replace) {
    // Here the text is a search and nothing else: "host work 7000" is looked for as a whole,
    // spaces included.
    line = {std::string(base::trim(text)), replace->route.instance, replace->route.port};
  } else {
    line = TRY(parse_server_line(text));
  }
  // match compares with destinations in lower case, so the query is lowered once for all hosts.
  const std::string query = base::to_ascii_lower(line.entry);
  const SshConfig config = TRY(read_config(home));

  std::vector<Found> found;
  size_t unsupported = 0;
  for (const std::string& name : config.host_names()) {
    if (stop.stop_requested()) return base::fail(ErrorKind::Interrupted, "Операция отменена");
    Result<SshTarget> target = usable_target(config, name, home);
    if (!target) {
      ++unsupported;
    } else if (auto host = match(name, *std::move(target), query)) {
      found.push_back(*std::move(host));
    }
  }
  // Exact matches move up; within both groups the order of host_names() stays.
  std::ranges::stable_partition(found, &Found::is_exact);

  ManagePage page(fmt::format("Профили SSH · {}", found.size()));
  if (replace) page.lines.push_back("Смена профиля · " + format_ssh_destination(replace->route));
  if (found.empty())
    page.lines.push_back("Нет совпадений. Очистите поле для показа всех профилей.");
  if (unsupported > 0) {
    page.lines.push_back(
        fmt::format("Не поддерживаются: {}. Нужен простой Host с User.", unsupported));
  }
  page.prompt = "Имя, логин или адрес";
  AdminRequest again{AdminRequest::FindProfiles{std::string(text)}};
  // Without this a repeated search would lose the profile that is to be replaced.
  if (replace) again.what = AdminRequest::ChangeProfile{std::string(text), *replace};
  page.actions.push_back({"Найти", std::move(again)});
  for (Found& host : found) {
    // Has to be built before host.name is moved into the request.
    std::string label = fmt::format("{} · {}", sanitize_display_text(host.name), host.destination);
    page.actions.push_back({std::move(label),
                            {AdminRequest::CheckKey{.alias = std::move(host.name),
                                                    .instance = line.instance,
                                                    .target = std::move(host.target),
                                                    .replace = replace,
                                                    .port = line.port}}});
  }
  return page;
}

}  // namespace corvel
