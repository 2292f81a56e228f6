/*
 * Turns the texts in which shells report a folder or a host into WorkingDirectory and RemoteHost
 * events. Every reader first gets a path or a name out of the text, through a URL parser,
 * windows_path() or a check, and returns nothing if that fails. The event also carries a report,
 * which is the text as it came, in some readers with the command's number in front.
 */
#include "ondrel_vt/osc_directory.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/control_chars.h"
#include "base/trim.h"
#include "ondrel_vt/osc_text.h"

namespace ondrel_vt {
namespace {

bool equal_without_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, base::ascii_lower, base::ascii_lower);
}

/// PowerShell may name the provider first: `Microsoft.PowerShell.Core\FileSystem::C:\work`.
/// None for providers whose folders aren't files.
std::optional<std::string_view> without_provider(std::string_view folder) {
  // `Microsoft.PowerShell.Core\Registry::HKEY_USERS` has the provider `Registry` and gives none,
  // while a "/" or ":" before the "::" shows that the colons belong to a path, which is returned
  // whole.
  size_t colons = folder.find("::");
  if (colons == folder.npos) return folder;
  std::string_view provider = folder.substr(0, colons);
  if (provider.find_first_of("/:") != provider.npos) return folder;
  provider.remove_prefix(provider.rfind('\\') + 1);  // npos + 1 is 0
  if (!equal_without_case(provider, "filesystem")) return std::nullopt;
  return folder.substr(colons + 2);
}

/// `\\?\C:\work` is `C:\work`, and `\\?\UNC\server\share` is `\\server\share`.
std::string without_long_prefix(std::string_view folder) {
  constexpr std::string_view share = R"(\\?\UNC\)";
  constexpr std::string_view plain = R"(\\?\)";
  // The longer prefix is tested first because the shorter one also matches it and would leave
  // `UNC\server\share`.
  if (folder.starts_with(share)) return fmt::format(R"(\\{})", folder.substr(share.size()));
  if (folder.starts_with(plain)) folder.remove_prefix(plain.size());
  return std::string(folder);
}

std::optional<std::string> windows_path(std::string_view text) {
  if (auto path = file_url_path(text)) return path;
  while (text.starts_with('"')) text.remove_prefix(1);
  while (text.ends_with('"')) text.remove_suffix(1);
  auto folder = without_provider(text);
  if (!folder) return std::nullopt;
  std::string path = without_long_prefix(*folder);
  // "C:" is a drive, a longer name is one of PowerShell's own: `HKLM:\Software`.
  std::string_view drive = std::string_view(path).substr(0, path.find_first_of(R"(\/)"));
  // `HKLM:` has five characters and is refused; `C:` has two and passes, as does a path without a
  // drive.
  if (drive.size() > 2 && drive.ends_with(':')) return std::nullopt;
  if (path.empty() || base::has_control(path)) return std::nullopt;
  return path;
}

}  // namespace

std::optional<WorkingDirectory> read_url_directory(std::string_view text) {
  auto path = file_url_path(text);
  if (!path) path = shell_url_path(text);
  if (!path) return std::nullopt;
  return WorkingDirectory{*std::move(path), std::string(text), url_host(text)};
}

std::optional<WorkingDirectory> read_windows_directory(std::string_view text) {
  // Relies on the caller having seen the leading "9;", which is cut off here but stays in the
  // report.
  std::string_view folder = base::trim(text.substr(2));
  auto path = windows_path(folder);
  if (!path) return std::nullopt;
  return WorkingDirectory{*std::move(path), std::string(text), url_host(folder)};
}

std::optional<WorkingDirectory> read_editor_directory(std::string_view text) {
  constexpr std::string_view start = "P;Cwd=";
  if (!text.starts_with(start)) return std::nullopt;
  // The field is cut out before decoding, so a ";" that only decoding brings forth stays in the
  // folder. `P;Cwd=/srv;x` gives the folder `/srv` and the report `633;P;Cwd=/srv;x`.
  std::string folder = backslash_decoded(first_field(text.substr(start.size())));
  return read_plain_directory(folder, "633;", text);
}

std::optional<WorkingDirectory> read_plain_directory(std::string_view folder,
                                                     std::string_view prefix,
                                                     std::string_view text) {
  auto path = checked_path(folder);
  if (!path) return std::nullopt;
  return WorkingDirectory{*std::move(path), fmt::format("{}{}", prefix, text), std::nullopt};
}

std::optional<RemoteHost> read_remote_host(std::string_view host, std::string_view prefix,
                                           std::string_view text) {
  auto name = checked_host(host);
  if (!name) return std::nullopt;
  return RemoteHost{*std::move(name), fmt::format("{}{}", prefix, text)};
}

}  // namespace ondrel_vt
