/*
 * Goes through the folders of `PATH` from left to right and takes the first regular file of that
 * name with at least one of its three execute bits set.
 */
#include "corvel/media/find_program.h"

#include <algorithm>

#include "platform/os/disk.h"
#include "platform/os/environment.h"

namespace corvel {

std::optional<std::string> find_program(std::string_view name) {
  const std::optional<std::string> folders = platform::environment_variable("PATH");
  for (std::string_view rest = folders ? *folders : std::string_view(); !rest.empty();) {
    const std::string_view folder = rest.substr(0, rest.find(':'));
    // No colon follows the last folder: for a final "/bin" only 4 characters are left to drop, not
    // 5.
    rest.remove_prefix(std::min(folder.size() + 1, rest.size()));
    if (!folder.starts_with('/')) continue;
    std::string path = std::string(folder) + "/" + std::string(name);
    auto info = platform::disk().info(path, platform::Links::Follow);
    constexpr mode_t executable = 0111;
    if (info && info->kind == platform::FileKind::File && (info->mode & executable) != 0)
      return path;
  }
  return std::nullopt;
}

}  // namespace corvel
